import { type RefCallback, useState } from 'react'
import { useAppStore } from '../../store'
import { sidePanelHidesPreview } from '../../store/views/views'
import {
  clamp,
  DEFAULT_FILE_PANE_WIDTH,
  DEFAULT_SIDE_PANEL_WIDTH,
  MIN_CHAT_COLUMN_WIDTH,
  MIN_FILE_PANE_WIDTH,
  type PaneLayout,
  resolvePaneLayout,
  resolveSidePanelMetrics,
  type SidePanelMetrics,
  type SidePanes,
  sidePanelContentMinWidth,
} from './pane-layout'
import { readClientWidth, useElementMeasure } from './use-element-measure'

export interface SidePanelState {
  panes: SidePanes
  metrics: SidePanelMetrics
  /** Both take the pointer's way in pixels; to the left is negative and makes the pane wider. */
  resizePanel: (delta: number) => void
  resizeFileTree: (delta: number) => void
}

/** Where each pane goes at the present width, and how wide it is. */
export function useChatPanes(isVisible: boolean): {
  rowRef: RefCallback<HTMLElement>
  layout: PaneLayout
  sidePanel: SidePanelState | null
} {
  const [rowRef, rowWidth] = useElementMeasure(readClientWidth, Number.POSITIVE_INFINITY)
  const [panelWidth, setPanelWidth] = useState(DEFAULT_SIDE_PANEL_WIDTH)
  const [fileWidth, setFileWidth] = useState(DEFAULT_FILE_PANE_WIDTH)
  const panel = useAppStore((state) => state.chatSidePanel)
  const previewKind = useAppStore((state) => state.previewTarget?.kind)
  const reviewOpen = useAppStore((state) => state.reviewOpen)

  const preview = sidePanelHidesPreview(panel) ? undefined : previewKind
  const panes: SidePanes = {
    showFileTree: panel === 'files',
    showEditor: preview === 'code',
    showImage: preview === 'image',
  }
  const isShown = Object.values(panes).some(Boolean) || panel !== null

  const layout = resolvePaneLayout(
    rowWidth,
    isShown ? sidePanelContentMinWidth(panes) : undefined,
    reviewOpen && isVisible,
  )
  const metrics = resolveSidePanelMetrics(
    panes,
    panelWidth,
    fileWidth,
    layout.sidePanelRowWidth + (layout.sidePanel === 'stacked' ? MIN_CHAT_COLUMN_WIDTH : 0),
  )
  const resizeFileTree = (delta: number) =>
    setFileWidth((width) => clamp(width - delta, MIN_FILE_PANE_WIDTH, metrics.maxFilePaneWidth))
  const resizePanel = (delta: number) =>
    setPanelWidth((width) =>
      clamp(width - delta, metrics.minSidePanelWidth, metrics.maxSidePanelWidth),
    )
  return {
    rowRef,
    layout,
    sidePanel: isShown
      ? {
          panes,
          metrics,
          resizePanel: metrics.fileTreeOnly ? resizeFileTree : resizePanel,
          resizeFileTree,
        }
      : null,
  }
}
