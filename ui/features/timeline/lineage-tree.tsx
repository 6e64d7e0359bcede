import { GitBranch } from 'lucide-react'
import { Fragment } from 'react'
import type { SessionLineageNode } from '../../model/sessions/lineage'
import { getSessionTitle } from '../sessions/labels'

/**
 * The items of a list: each session with the ones forked from it below. They are not nested in the
 * page, which lays out hundreds of levels too slowly; every edited prompt adds one.
 */
export function LineageTree({
  nodes,
  depth = 0,
  currentPath,
  onOpen,
}: {
  nodes: SessionLineageNode[]
  depth?: number
  currentPath: string | null
  onOpen: (session: SessionLineageNode) => void
}) {
  const indent = depth * 14 + 8
  return nodes.map((node) => {
    const { path, name, sessionId, preview, children } = node
    return (
      <Fragment key={path}>
        <li style={{ minWidth: `calc(${indent}px + 16rem)` }}>
          <button
            type="button"
            className="quiet lineage-node"
            style={{ paddingLeft: indent }}
            aria-current={path === currentPath}
            onClick={() => onOpen(node)}
          >
            <GitBranch />
            <span ref={path === currentPath ? bringIntoView : undefined} className="truncate">
              {getSessionTitle(name, sessionId, preview)}
            </span>
          </button>
        </li>
        <LineageTree nodes={children} depth={depth + 1} currentPath={currentPath} onOpen={onOpen} />
      </Fragment>
    )
  })
}

function bringIntoView(title: HTMLElement | null): void {
  title?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}
