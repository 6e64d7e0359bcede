export const MIN_CHAT_COLUMN_WIDTH = 480
const MIN_SIDE_PANEL_WIDTH = 360
/** The file tree and a preview share the panel. */
const MIN_SIDE_PANEL_WIDTH_WITH_EDITOR = 600
export const MIN_FILE_PANE_WIDTH = 220
const MIN_EDITOR_PANE_WIDTH = 360
const MAX_SIDE_PANEL_WIDTH = 1280
export const DEFAULT_SIDE_PANEL_WIDTH = 640
export const DEFAULT_FILE_PANE_WIDTH = 280
const REVIEW_PANEL_WIDTH = 320

export const PANE_GRID_AREA = { chat: 'chat', sidePanel: 'side-panel', review: 'review' } as const
/** The pane sets its own width. */
const BESIDE_PANE_COLUMN = 'auto'
const STACKED_ROW_SHARES = 1

export interface SidePanes {
  showFileTree: boolean
  showEditor: boolean
  showImage: boolean
}

export type PanePlacement = 'beside' | 'stacked'

export interface PaneLayout {
  sidePanel?: PanePlacement
  review?: PanePlacement
  /** What the chat column and the side panel share. */
  sidePanelRowWidth: number
}

export interface SidePanelMetrics {
  fileTreeOnly: boolean
  minSidePanelWidth: number
  maxSidePanelWidth: number
  contentWidth: number
  filePaneWidth: number
  maxFilePaneWidth: number
}

/** The upper bound wins when the two contradict each other. */
export const clamp = (value: number, min: number, max: number): number =>
  Math.min(max, Math.max(min, value))

const showsPreview = ({ showEditor, showImage }: SidePanes) => showEditor || showImage
const isFileTreeOnly = (panes: SidePanes): boolean => panes.showFileTree && !showsPreview(panes)

const minSidePanelWidthFor = (panes: SidePanes) =>
  panes.showFileTree && showsPreview(panes)
    ? MIN_SIDE_PANEL_WIDTH_WITH_EDITOR
    : MIN_SIDE_PANEL_WIDTH

export const sidePanelContentMinWidth = (panes: SidePanes): number =>
  isFileTreeOnly(panes) ? MIN_FILE_PANE_WIDTH : minSidePanelWidthFor(panes)

export function resolvePaneLayout(
  rowWidth: number,
  sidePanelMinWidth: number | undefined,
  reviewWanted: boolean,
): PaneLayout {
  const room = rowWidth - MIN_CHAT_COLUMN_WIDTH
  const place = (isRoomy: boolean): PanePlacement => (isRoomy ? 'beside' : 'stacked')
  const sidePanel = sidePanelMinWidth === undefined ? undefined : place(room >= sidePanelMinWidth)
  const taken = sidePanel === 'beside' ? sidePanelMinWidth! : 0
  const review = reviewWanted ? place(room - taken >= REVIEW_PANEL_WIDTH) : undefined
  return {
    sidePanel,
    review,
    sidePanelRowWidth: review === 'beside' ? rowWidth - REVIEW_PANEL_WIDTH : rowWidth,
  }
}

export function resolveSidePanelMetrics(
  panes: SidePanes,
  sidePanelWidth: number,
  filePaneWidth: number,
  rowWidth = Number.POSITIVE_INFINITY,
): SidePanelMetrics {
  const fileTreeOnly = isFileTreeOnly(panes)
  const min = minSidePanelWidthFor(panes)
  const max = clamp(rowWidth - MIN_CHAT_COLUMN_WIDTH, min, MAX_SIDE_PANEL_WIDTH)
  const sidePanel = clamp(sidePanelWidth, min, max)
  const maxFilePaneWidth = fileTreeOnly
    ? // Alone it may be narrower than any other panel, rather than push its neighbour out of sight.
      clamp(rowWidth - MIN_CHAT_COLUMN_WIDTH, MIN_FILE_PANE_WIDTH, max)
    : Math.max(MIN_FILE_PANE_WIDTH, sidePanel - MIN_EDITOR_PANE_WIDTH)
  const filePane = clamp(filePaneWidth, MIN_FILE_PANE_WIDTH, maxFilePaneWidth)
  return {
    fileTreeOnly,
    minSidePanelWidth: min,
    maxSidePanelWidth: max,
    contentWidth: fileTreeOnly ? filePane : sidePanel,
    filePaneWidth: filePane,
    maxFilePaneWidth,
  }
}

/** Panes beside the chat span the full height; stacked ones lie under the chat column. */
export function resolvePaneGrid({ sidePanel, review }: PaneLayout): {
  gridTemplateColumns: string
  gridTemplateRows: string
  gridTemplateAreas: string
} {
  const panes = [
    { area: PANE_GRID_AREA.sidePanel, placement: sidePanel },
    { area: PANE_GRID_AREA.review, placement: review },
  ]
  const areas = (placement: PanePlacement) =>
    panes.filter((pane) => pane.placement === placement).map(({ area }) => area)
  const beside = areas('beside')
  const stacked = areas('stacked')
  const rows = [PANE_GRID_AREA.chat, ...stacked]
  const shares = [Math.max(1, stacked.length), ...stacked.map(() => STACKED_ROW_SHARES)]
  return {
    gridTemplateColumns: [
      `minmax(${beside.length > 0 ? MIN_CHAT_COLUMN_WIDTH : 0}px, 1fr)`,
      ...beside.map(() => BESIDE_PANE_COLUMN),
    ].join(' '),
    gridTemplateRows: shares.map((share) => `minmax(0, ${share}fr)`).join(' '),
    gridTemplateAreas: rows.map((first) => `"${[first, ...beside].join(' ')}"`).join(' '),
  }
}
