import './resize-handle.css'
import type { MouseEvent } from 'react'
import { useTranslation } from '../i18n'

/** Reports a drag of the boundary between two panes, in pixels since the last report. */
export function ResizeHandle({
  onResize,
  onResizeEnd,
  axis = 'x',
}: {
  onResize: (delta: number) => void
  onResizeEnd?: () => void
  axis?: 'x' | 'y'
}) {
  const { t } = useTranslation()

  function startDrag(press: MouseEvent) {
    press.preventDefault()
    const { style } = document.body
    const positionOf = (event: { clientX: number; clientY: number }) =>
      axis === 'x' ? event.clientX : event.clientY
    let last = positionOf(press)
    const dragging = new AbortController()
    const { signal } = dragging
    style.cursor = axis === 'x' ? 'col-resize' : 'row-resize'
    style.userSelect = 'none'
    document.addEventListener(
      'mousemove',
      (move) => {
        const position = positionOf(move)
        onResize(position - last)
        last = position
      },
      { signal },
    )
    document.addEventListener(
      'mouseup',
      () => {
        dragging.abort()
        style.cursor = ''
        style.userSelect = ''
        onResizeEnd?.()
      },
      { signal },
    )
  }

  return (
    <div className={`resize-handle resize-handle-${axis}`}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a pointer's tool only */}
      <div title={t('app.resizeHandle.title')} onMouseDown={startDrag} />
    </div>
  )
}
