import { isDeepStrictEqual } from 'node:util'
import {
  type Document,
  isAlias,
  isMap,
  isNode,
  isScalar,
  isSeq,
  type Node,
  Pair,
  YAMLMap,
  YAMLSeq,
} from 'yaml'
import { isRecord } from '../../../shared/values'
import { type Entry, pairEntries } from './pairing'

const commentsOf = ({ comment, commentBefore, spaceBefore }: Node) => ({
  comment,
  commentBefore,
  spaceBefore,
})

/**
 * A tree that holds the wanted value, made of as much of the document as still fits. A node has a
 * `range` only if its value is the one written there.
 */
export function revise(document: Document, wanted: unknown): Node {
  /** What each anchor stands for at this point of the new tree. */
  const anchors = new Map<string, Node>()
  const plain = (node: unknown): unknown => (isNode(node) ? node.toJS(document) : node)

  function fresh(value: unknown, old?: unknown): Node {
    const node = document.createNode(value, { aliasDuplicateObjects: false })
    if (isScalar(node) && isScalar(old) && typeof value === 'string') {
      if (typeof old.value === 'string') node.type = old.type
    }
    return isNode(old) ? Object.assign(node, commentsOf(old)) : node
  }

  /** In the order of the file, which an object forgets for keys that look like numbers. */
  function reviseMap(old: YAMLMap, value: Record<string, unknown>): YAMLMap {
    const olds = old.items.map((pair) => ({
      pair,
      key: String(plain(pair.key) ?? ''),
      value: plain(pair.value),
    }))
    const nexts: Entry[] = Object.entries(value).flatMap(([key, member]) =>
      member === undefined ? [] : { key, value: member },
    )
    const origins = pairEntries(olds, nexts)
    const place = (next: Entry) =>
      origins.has(next) ? olds.indexOf(origins.get(next)!) : olds.length
    const map = new YAMLMap()
    for (const next of nexts.sort((one, other) => place(one) - place(other))) {
      const { pair, key } = origins.get(next) ?? {}
      const name = key === next.key ? plain(pair?.key) : next.key
      map.items.push(new Pair(reviseNode(pair?.key, name), reviseNode(pair?.value, next.value)))
    }
    return map
  }

  function reviseList(old: YAMLSeq, values: unknown[]): YAMLSeq {
    const nexts = values.map((value) => ({ value }))
    const origins = pairEntries(
      old.items.map((node) => ({ node, value: plain(node) })),
      nexts,
    )
    const list = new YAMLSeq()
    list.items = nexts.map((next) => reviseNode(origins.get(next)?.node, next.value))
    return list
  }

  function reviseNode(old: unknown, value: unknown): Node {
    if (!isNode(old)) return fresh(value)
    const isSame = isDeepStrictEqual(plain(old), value)
    if (isAlias(old)) {
      const target = old.resolve(document)
      if (isSame && anchors.get(old.source) === target) return old
      // What it stood for was changed or removed, but not here.
      return Object.assign(reviseNode(target, value), commentsOf(old))
    }
    let node: Node
    if (isMap(old) && isRecord(value)) node = reviseMap(old, value)
    else if (isSeq(old) && Array.isArray(value)) node = reviseList(old, value)
    else if (isSame) node = old.clone() as Node
    else return fresh(value, old)
    Object.assign(node, commentsOf(old), { tag: old.tag })
    if (!isScalar(old)) Object.assign(node, { flow: old.flow && old.items.length > 0 })
    if (isSame) {
      Object.assign(node, { range: old.range, anchor: old.anchor })
      if (old.anchor) anchors.set(old.anchor, old)
    }
    return node
  }

  return reviseNode(document.contents, wanted)
}
