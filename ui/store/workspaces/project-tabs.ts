import type { Workspace } from '../../../shared/types/workspace'

const PROJECT_TAB_ORDER_STORAGE_KEY = 'vell-desktop.project-tab-order'

export type TabPlacement = 'before' | 'after'

export function readProjectTabOrder(): string[] {
  try {
    const order = JSON.parse(localStorage.getItem(PROJECT_TAB_ORDER_STORAGE_KEY) ?? '')
    const isOrder = Array.isArray(order) && order.every((id) => typeof id === 'string')
    return isOrder ? [...new Set<string>(order)] : []
  } catch {
    return []
  }
}

export function rememberProjectTabOrder(order: string[]): void {
  try {
    localStorage.setItem(PROJECT_TAB_ORDER_STORAGE_KEY, JSON.stringify(order))
  } catch {
    // The order then lasts as long as the page.
  }
}

/** The workspaces as their tabs stand: in the user's order, then the others by age. */
export function projectTabs(workspaces: Workspace[], order: string[]): Workspace[] {
  const places = new Map(order.map((id, place) => [id, place]))
  const placeOf = ({ id }: Workspace) => places.get(id) ?? order.length
  return workspaces.toSorted((a, b) => placeOf(a) - placeOf(b) || a.createdAt - b.createdAt)
}

export function moveProjectTab(
  order: string[],
  sourceId: string,
  targetId: string,
  placement: TabPlacement,
): string[] {
  if (sourceId === targetId || !order.includes(sourceId) || !order.includes(targetId)) return order
  const rest = order.filter((id) => id !== sourceId)
  return rest.toSpliced(rest.indexOf(targetId) + (placement === 'after' ? 1 : 0), 0, sourceId)
}
