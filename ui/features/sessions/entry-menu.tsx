/*
 * Offers the actions of one session in a menu behind a button. A click measures the button, works
 * out a place for the menu from fixed sizes and only then opens it. That place is not updated
 * afterwards, so scrolling or resizing closes the menu. Each menu item closes it as well, before
 * its action runs.
 */
import { Archive, ArchiveRestore, EllipsisVertical, Trash2, Workflow } from 'lucide-react'
import { type CSSProperties, useEffect, useState } from 'react'
import { IconButton } from '../../controls/icon-button'
import { usePopover } from '../../controls/use-popover'
import { useTranslation } from '../../i18n'

const MENU_WIDTH = 150
/**
 * The menu is placed before it is rendered, so its height cannot be measured. Adding or removing
 * an item means changing this number too, or the menu may be placed wrongly near the bottom edge.
 */
const MENU_HEIGHT = 112

/** Below the trigger, right edges in line, and always whole in the window. */
export function getSessionMenuPosition({
  triggerRect,
  menuWidth,
  menuHeight,
  viewportWidth,
  viewportHeight,
  padding = 8,
  offset = 6,
}: {
  triggerRect: Pick<DOMRect, 'right' | 'bottom'>
  menuWidth: number
  menuHeight: number
  viewportWidth: number
  viewportHeight: number
  /**
   * The least distance to the edges of the window.
   */
  padding?: number
  /**
   * The gap between the trigger and the menu.
   */
  offset?: number
}): { x: number; y: number } {
  // Holds a coordinate between padding and room minus padding. A trigger ending at 700 in a window
  // 768 high asks for y = 706; the room is 768 - 112 = 656, so y becomes 648 and the menu ends at
  // 760, 8 above the edge. If the window is too small for both margins, the upper limit becomes
  // padding and the menu starts there.
  const clamp = (value: number, room: number) =>
    Math.min(Math.max(value, padding), Math.max(padding, room - padding))
  return {
    x: clamp(triggerRect.right - menuWidth, viewportWidth - menuWidth),
    y: clamp(triggerRect.bottom + offset, viewportHeight - menuHeight),
  }
}

export function EntryMenu({
  isArchived,
  onRuns,
  onToggleArchived,
  onDelete,
}: {
  isArchived: boolean
  onRuns: () => void
  onToggleArchived: () => void
  onDelete: () => void
}) {
  const { t } = useTranslation()
  const { root, isOpen, open, close } = usePopover()
  const [style, setStyle] = useState<CSSProperties>()

  useEffect(() => {
    if (!isOpen) return
    const listening = new AbortController()
    const { signal } = listening
    window.addEventListener('resize', close, { signal })
    // Scroll events of inner elements do not bubble, so only capturing lets the window hear a
    // scrolling list.
    window.addEventListener('scroll', close, { signal, capture: true })
    // One abort removes both listeners.
    return () => listening.abort()
  }, [isOpen, close])

  // Returns the click handler for an item. Closing comes first, so the menu is already on its way
  // out if the action opens something else or removes the entry.
  const choose = (action: () => void) => () => {
    close()
    action()
  }
  return (
    <div ref={root} className="session-entry-menu">
      <IconButton
        title={t('sessions.sessionActions.title')}
        label={t('sessions.sessionActions.ariaLabel')}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={({ currentTarget }) => {
          // A second click on the button closes the menu without measuring again.
          if (isOpen) return close()
          const { x, y } = getSessionMenuPosition({
            triggerRect: currentTarget.getBoundingClientRect(),
            menuWidth: MENU_WIDTH,
            menuHeight: MENU_HEIGHT,
            viewportWidth: window.innerWidth,
            viewportHeight: window.innerHeight,
          })
          // Set in the same event as open, so React renders the menu in its place from the start.
          setStyle({ left: x, top: y, minWidth: MENU_WIDTH })
          open()
        }}
      >
        <EllipsisVertical />
      </IconButton>
      {isOpen && (
        <div
          className="menu"
          role="menu"
          aria-label={t('sessions.sessionActions.ariaLabel')}
          style={style}
        >
          <button type="button" role="menuitem" onClick={choose(onRuns)}>
            <Workflow />
            {t('common.workflowRuns')}
          </button>
          <button type="button" role="menuitem" onClick={choose(onToggleArchived)}>
            {isArchived ? <ArchiveRestore /> : <Archive />}
            {t(isArchived ? 'contextMenu.unarchive' : 'contextMenu.archive')}
          </button>
          <button
            type="button"
            role="menuitem"
            className="session-entry-delete"
            onClick={choose(onDelete)}
          >
            <Trash2 />
            {t('sessions.deleteEllipsis')}
          </button>
        </div>
      )}
    </div>
  )
}
