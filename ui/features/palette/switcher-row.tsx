/*
 * Draws one workspace, session or file as an option of the palette. contentOf reduces the three
 * kinds to an icon, a name and a detail, so the row's markup and pointer handling are the same for
 * all of them. The row keeps no state: highlighting and choosing go back to the caller, and
 * pressing the mouse is kept from taking the focus out of the search field.
 */
import './switcher-row.css'
import { Check, File, Layers, MessageSquare } from 'lucide-react'
import type { ReactNode } from 'react'
import { isPointerMovement } from '../../controls/pointer-movement'
import { getSessionTitle } from '../sessions/labels'
import type { SwitcherItem } from './switcher'

interface RowContent {
  icon: ReactNode
  name: ReactNode
  detail: string
}

/**
 * Has no default case, so a new kind of SwitcherItem needs its own branch here before a row can be
 * drawn for it. The active workspace is marked with a check next to its name; this is separate
 * from the highlight, which isActive controls.
 */
function contentOf(item: SwitcherItem, activeWorkspaceId: string | undefined): RowContent {
  switch (item.kind) {
    case 'workspace': {
      const { id, name, path, color } = item.workspace
      return {
        icon: <Layers style={{ color }} />,
        name: (
          <>
            {name}
            {id === activeWorkspaceId && <Check className="palette-check" />}
          </>
        ),
        detail: path,
      }
    }
    case 'session': {
      const { name, sessionId, preview, projectName } = item.session
      return {
        icon: <MessageSquare />,
        name: getSessionTitle(name, sessionId, preview),
        detail: projectName,
      }
    }
    case 'file':
      return { icon: <File />, name: item.file.name, detail: item.file.relativePath }
  }
}

export function SwitcherRow({
  id,
  item,
  isActive,
  activeWorkspaceId,
  onSelect,
  onHover,
}: {
  id: string
  item: SwitcherItem
  isActive: boolean
  activeWorkspaceId: string | undefined
  /**
   * Runs on click, which still fires although the default of mouse down is prevented.
   */
  onSelect: () => void
  /**
   * Called on mouse moves that isPointerMovement accepts, not on mouse enter, so the row can be
   * called repeatedly while it is already highlighted.
   */
  onHover: () => void
}) {
  const { icon, name, detail } = contentOf(item, activeWorkspaceId)
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the field keeps the focus and has the keys
    // biome-ignore lint/a11y/useFocusableInteractive: the field points to the active option
    <div
      id={id}
      className="result-row"
      role="option"
      aria-selected={isActive}
      onMouseDown={(event) => event.preventDefault()}
      onMouseMove={(event) => isPointerMovement(event) && onHover()}
      onClick={onSelect}
    >
      {icon}
      <span className="result-name">{name}</span>
      <span className="result-detail truncate">{detail}</span>
    </div>
  )
}
