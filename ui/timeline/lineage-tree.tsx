import { GitBranch } from 'lucide-react'
import { getSessionTitle } from '../sessions/labels'
import type { SessionLineageNode } from '../sessions/lineage'

/** Each session with the ones forked from it below. */
export function LineageTree({
  nodes,
  depth = 0,
  currentPath,
  onSwitch,
}: {
  nodes: SessionLineageNode[]
  depth?: number
  currentPath: string | null
  onSwitch: (path: string) => void
}) {
  return (
    <ul>
      {nodes.map(({ path, name, sessionId, preview, children }) => (
        <li key={path}>
          <button
            ref={path === currentPath ? bringIntoView : undefined}
            type="button"
            className="quiet lineage-node"
            style={{ paddingLeft: depth * 14 + 8 }}
            aria-current={path === currentPath}
            onClick={() => onSwitch(path)}
          >
            <GitBranch />
            <span className="truncate">{getSessionTitle(name, sessionId, preview)}</span>
          </button>
          {children.length > 0 && (
            <LineageTree
              nodes={children}
              depth={depth + 1}
              currentPath={currentPath}
              onSwitch={onSwitch}
            />
          )}
        </li>
      ))}
    </ul>
  )
}

function bringIntoView(node: HTMLElement | null): void {
  node?.scrollIntoView({ block: 'nearest' })
}
