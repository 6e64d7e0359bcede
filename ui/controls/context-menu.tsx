import './context-menu.css'
import { type MouseEvent, type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { isImeComposing } from '../shortcuts'
import { returnFocusFromMenu } from './modal-focus'

export interface ContextMenuItem {
  id: string
  label: string
  icon?: ReactNode
  /** A hint only; the menu binds no keys. */
  shortcut?: string
  disabled?: boolean
  divider?: boolean
  action: () => unknown
}

export const menuDivider = (id: string): ContextMenuItem => ({
  id,
  label: '',
  divider: true,
  action() {},
})

type PointerField = 'clientX' | 'clientY' | 'preventDefault' | 'stopPropagation'

interface ShownMenu {
  x: number
  y: number
  items: ContextMenuItem[]
}

const MENU_WIDTH = 220
const MENU_ITEM_HEIGHT = 32
const PADDING = 8
const CONTEXT_MENU_USER_SCROLL_EVENTS = ['wheel', 'touchmove'] as const

/** One menu, to be placed anywhere in the caller's output. */
export function useContextMenu() {
  const [shown, setShown] = useState<ShownMenu | null>(null)
  const focusBefore = useRef<Element | null>(null)

  const show = useCallback((event: Pick<MouseEvent, PointerField>, items: ContextMenuItem[]) => {
    event.preventDefault()
    event.stopPropagation()
    // A second right-click finds the focus in the menu itself.
    if (!document.activeElement?.closest('.context-menu')) {
      focusBefore.current = document.activeElement
    }
    setShown({ ...placeMenu(event.clientX, event.clientY, items), items })
  }, [])
  const hide = useCallback(() => {
    setShown(null)
    const { activeElement } = document
    // A click outside may have given it to another field, where it stays.
    const isOurs = activeElement === document.body || activeElement?.closest('.context-menu')
    if (isOurs && focusBefore.current instanceof HTMLElement) {
      returnFocusFromMenu(focusBefore.current)
    }
    focusBefore.current = null
  }, [])

  return { show, hide, ContextMenuComponent: shown && <Menu {...shown} hide={hide} /> }
}

function placeMenu(
  x: number,
  y: number,
  items: ContextMenuItem[],
  { innerWidth, innerHeight }: Pick<Window, 'innerWidth' | 'innerHeight'> = window,
): { x: number; y: number } {
  const height = items.filter(({ divider }) => !divider).length * MENU_ITEM_HEIGHT + 20
  return {
    x: Math.min(x, innerWidth - MENU_WIDTH - PADDING),
    y: Math.min(y, innerHeight - height - PADDING),
  }
}

/** False for any key but the two arrows. */
function moveFocus(menu: HTMLElement | null, key: string): boolean {
  if (key !== 'ArrowDown' && key !== 'ArrowUp') return false
  const entries = [...(menu?.querySelectorAll<HTMLElement>('button:enabled') ?? [])]
  const from = entries.indexOf(document.activeElement as HTMLElement)
  const to = key === 'ArrowDown' ? (from + 1) % entries.length : from > 0 ? from - 1 : -1
  entries.at(to)?.focus()
  return true
}

function Menu({ x, y, items, hide }: ShownMenu & { hide: () => void }) {
  const menu = useRef<HTMLDivElement>(null)

  useEffect(() => {
    menu.current?.querySelector<HTMLElement>('button:enabled')?.focus()
  }, [])

  useEffect(() => {
    const listening = new AbortController()
    const { signal } = listening
    for (const scrolled of CONTEXT_MENU_USER_SCROLL_EVENTS) {
      window.addEventListener(scrolled, hide, { signal, capture: true, passive: true })
    }
    const hideOutside = ({ target }: Event) => {
      if (!menu.current?.contains(target as Node)) hide()
    }
    // The next right-click may open the menu of another component.
    document.addEventListener('contextmenu', hideOutside, { signal, capture: true })
    document.addEventListener(
      'keydown',
      (event) => {
        if (isImeComposing(event)) return
        // It was a shortcut, which may have opened something.
        if (event.defaultPrevented) {
          hide()
          return
        }
        if (event.key === 'Escape' || event.key === 'Tab') hide()
        else if (!moveFocus(menu.current, event.key)) return
        event.preventDefault()
        event.stopPropagation()
      },
      { signal, capture: true },
    )
    // The click that opened the menu must not close it.
    const opened = setTimeout(() => {
      document.addEventListener('click', hideOutside, { signal })
    }, 10)
    return () => {
      clearTimeout(opened)
      listening.abort()
    }
  }, [hide])

  // In the body, since a scrolled or contained ancestor would move what is fixed to the window.
  return createPortal(
    // biome-ignore lint/a11y/useKeyWithClickEvents: keeps clicks from the view that holds the menu
    <div
      ref={menu}
      className="menu context-menu"
      role="menu"
      tabIndex={-1}
      style={{ left: x, top: y }}
      onClick={(event) => event.stopPropagation()}
      onContextMenu={(event) => {
        event.preventDefault()
        event.stopPropagation()
      }}
    >
      {items.map(({ id, label, icon, shortcut, disabled, divider, action }) =>
        divider ? (
          <hr key={id} />
        ) : (
          <button
            key={id}
            type="button"
            role="menuitem"
            disabled={disabled}
            onClick={() => {
              action()
              hide()
            }}
          >
            <span className="context-menu-icon">{icon}</span>
            <span className="context-menu-label">{label}</span>
            {shortcut && <span className="context-menu-hint">{shortcut}</span>}
          </button>
        ),
      )}
    </div>,
    document.body,
  )
}
