/*
 * Draws one block of parsed Markdown as React nodes. The block's mdast nodes are put under a root
 * and turned into a hast tree, with handlers of its own for raw HTML and list items; math elements
 * are then replaced in that tree before it is rendered with the components of `elements`. The
 * result is cached by the identity of the `nodes` array, so an array must not be changed once it
 * was drawn.
 */
import type { Element, ElementContent } from 'hast'
import { toJsxRuntime } from 'hast-util-to-jsx-runtime'
import type { Html, ListItem, Parents, RootContent } from 'mdast'
import { defaultHandlers, type State, toHast } from 'mdast-util-to-hast'
import { Fragment, memo, type ReactNode } from 'react'
import { jsx, jsxs } from 'react/jsx-runtime'
import { elements } from './elements'
import { replaceMathElements, textContent } from './math-elements'

const BLOCK_PARENTS = new Set<Parents['type'] | undefined>(['root', 'blockquote', 'listItem'])

/** Raw HTML is shown as it is written, a block of it as a block. */
function asText(_: State, { value, data }: Html, parent: Parents | undefined): ElementContent {
  const text = { type: 'text' as const, value }
  // Inside a paragraph a `p` would be invalid nesting, so there the bare text node is returned.
  if (!BLOCK_PARENTS.has(parent?.type)) return text
  const properties = data?.hProperties ?? { className: ['markdown-plain'] }
  return { type: 'element', tagName: 'p', properties, children: [text] }
}

/** The box of a task is named by the task's first lines. */
function withNamedBox(state: State, item: ListItem, parent: Parents | undefined): Element {
  const element = defaultHandlers.listItem(state, item, parent)
  const first = element.children.find((child) => child.type === 'element')
  // A loose item holds its box in its first paragraph, a tight one holds it directly.
  const line = first?.tagName === 'p' ? first : element
  const box = line.children.find((child) => child.type === 'element' && child.tagName === 'input')
  if (box?.type === 'element') {
    // For `- [ ] Buy milk` with a nested list below it, the joined text is cut at its first line
    // feed, which leaves `Buy milk`.
    const [name = ''] = line.children.map(textContent).join('').trim().split('\n', 1)
    box.properties.ariaLabel = name || undefined
  }
  return element
}

/** Kept with the block, for the next view that shows the same. */
const drawn = new WeakMap<RootContent[], ReactNode>()

export const MarkdownBlock = memo(function MarkdownBlock({ nodes }: { nodes: RootContent[] }) {
  const known = drawn.get(nodes)
  if (known) return known
  const block = draw(nodes)
  drawn.set(nodes, block)
  return block
})

function draw(nodes: RootContent[]): ReactNode {
  const tree = toHast(
    { type: 'root', children: nodes },
    {
      handlers: { html: asText, listItem: withNamedBox },
      footnoteLabelProperties: { className: ['visually-hidden'] },
    },
  )
  if (tree.type === 'root' || tree.type === 'element') replaceMathElements(tree)
  return toJsxRuntime(tree, { Fragment, jsx, jsxs, components: elements, ignoreInvalidStyle: true })
}
