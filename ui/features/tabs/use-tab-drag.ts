import { type DragEvent, useState } from 'react'
import { useAppStore } from '../../store'
import type { TabPlacement } from '../../store/workspaces/project-tabs'

const PROJECT_TAB_DRAG_TYPE = 'application/x-vell-desktop-project-tab'

/** Project tabs are put in order by dragging them. */
export function useTabDrag() {
  const reorderProjectTab = useAppStore((state) => state.reorderProjectTab)
  const [draggedId, setDraggedId] = useState<string | null>(null)
  const [target, setTarget] = useState<{ id: string; placement: TabPlacement } | null>(null)

  function end() {
    setDraggedId(null)
    setTarget(null)
  }

  const tabProps = (id: string) => ({
    draggable: true,
    'data-dragged': id === draggedId || undefined,
    'data-drop': target?.id === id && id !== draggedId ? target.placement : undefined,
    onDragStart: (event: DragEvent) => {
      event.dataTransfer.setData(PROJECT_TAB_DRAG_TYPE, id)
      event.dataTransfer.effectAllowed = 'move'
      setDraggedId(id)
    },
    onDragOver: (event: DragEvent) => {
      if (!draggedId || !event.dataTransfer.types.includes(PROJECT_TAB_DRAG_TYPE)) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'move'
      setTarget({ id, placement: placementAt(event) })
    },
    onDragLeave: ({ currentTarget, relatedTarget }: DragEvent) => {
      if (!currentTarget.contains(relatedTarget as Node | null)) setTarget(null)
    },
    onDrop: (event: DragEvent) => {
      if (!draggedId || event.dataTransfer.getData(PROJECT_TAB_DRAG_TYPE) !== draggedId) return
      // The window would take it for a dropped folder.
      event.preventDefault()
      event.stopPropagation()
      reorderProjectTab(draggedId, id, placementAt(event))
      end()
    },
    onDragEnd: end,
  })
  return { tabProps }
}

function placementAt({ currentTarget, clientX }: DragEvent): TabPlacement {
  const { left, width } = currentTarget.getBoundingClientRect()
  return clientX < left + width / 2 ? 'before' : 'after'
}
