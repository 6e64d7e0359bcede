import { expect, test } from 'vitest'
import {
  resolvePaneGrid,
  resolvePaneLayout,
  resolveSidePanelMetrics,
  sidePanelContentMinWidth,
} from './pane-layout'

const panes = (showFileTree: boolean, showEditor: boolean) => ({
  showFileTree,
  showEditor,
  showImage: false,
})
const both = panes(true, true)
const treeOnly = panes(true, false)

test.each([
  [1000, both, 'stacked', 'beside', 680, 680],
  [1200, both, 'beside', 'stacked', 1200, 720],
  [1500, treeOnly, 'beside', 'beside', 1180, 700],
  [700, both, 'stacked', 'stacked', 700, 700],
  [Number.POSITIVE_INFINITY, both, 'beside', 'beside', Number.POSITIVE_INFINITY, 1280],
] as const)('in %s px the panes find their place', (width, shown, sidePanel, review, row, max) => {
  const layout = resolvePaneLayout(width, sidePanelContentMinWidth(shown), true)
  expect(layout).toEqual({ sidePanel, review, sidePanelRowWidth: row })
  const available = sidePanel === 'stacked' ? row + 480 : row
  expect(resolveSidePanelMetrics(shown, 5000, 280, available).maxSidePanelWidth).toBe(max)
})

test('the tree leaves a preview its room, and alone takes its own width', () => {
  expect(resolveSidePanelMetrics(both, 600, 1000)).toMatchObject({
    contentWidth: 600,
    filePaneWidth: 240,
  })
  expect(resolveSidePanelMetrics(treeOnly, 640, 100, 1180)).toMatchObject({
    fileTreeOnly: true,
    contentWidth: 220,
  })
  expect(resolveSidePanelMetrics(treeOnly, 640, 280, 718).contentWidth).toBe(238)
})

test('panes beside the chat span its height, the others lie under it', () => {
  expect(resolvePaneGrid({ sidePanel: 'beside', review: 'stacked', sidePanelRowWidth: 1 })).toEqual(
    {
      gridTemplateColumns: 'minmax(480px, 1fr) auto',
      gridTemplateRows: 'minmax(0, 1fr) minmax(0, 1fr)',
      gridTemplateAreas: '"chat side-panel" "review side-panel"',
    },
  )
  expect(
    resolvePaneGrid({ sidePanel: 'stacked', review: 'stacked', sidePanelRowWidth: 1 }),
  ).toEqual({
    gridTemplateColumns: 'minmax(0px, 1fr)',
    gridTemplateRows: 'minmax(0, 2fr) minmax(0, 1fr) minmax(0, 1fr)',
    gridTemplateAreas: '"chat" "side-panel" "review"',
  })
})
