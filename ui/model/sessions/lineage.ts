/*
 * Links a flat list of session records into trees by the path each names as its parent, and
 * returns the roots.
 */
import { pathGroupKey } from '../../../shared/paths'
import type { SessionLineageRecord } from '../../../shared/types/sessions'

export interface SessionLineageNode extends SessionLineageRecord {
  children: SessionLineageNode[]
}

export function buildLineageTree(records: SessionLineageRecord[]): SessionLineageNode[] {
  const nodes = new Map<string, SessionLineageNode>()
  for (const record of records) nodes.set(pathGroupKey(record.path), { ...record, children: [] })

  const roots: SessionLineageNode[] = []
  for (const [key, node] of nodes) {
    // A record without a parent falls back to its own key and so becomes a root, like one whose
    // parent isn't listed.
    const parentKey = node.parentPath ? pathGroupKey(node.parentPath) : key
    const parent = parentKey === key ? undefined : nodes.get(parentKey)
    if (parent) parent.children.push(node)
    else roots.push(node)
  }
  return roots
}
