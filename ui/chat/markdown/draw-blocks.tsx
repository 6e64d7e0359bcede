import { toJsxRuntime } from 'hast-util-to-jsx-runtime'
import type { Html, RootContent } from 'mdast'
import { type State, toHast } from 'mdast-util-to-hast'
import { Fragment, memo } from 'react'
import { jsx, jsxs } from 'react/jsx-runtime'
import { elements } from './elements'
import { replaceMathElements } from './typeset-math'

/** Raw HTML is shown as it is written. */
const asText = (_: State, { value }: Html) => ({ type: 'text' as const, value })

export const MarkdownBlock = memo(function MarkdownBlock({ nodes }: { nodes: RootContent[] }) {
  const tree = toHast(
    { type: 'root', children: nodes },
    { handlers: { html: asText }, footnoteLabelProperties: { className: ['visually-hidden'] } },
  )
  if (tree.type === 'root' || tree.type === 'element') replaceMathElements(tree)
  return toJsxRuntime(tree, { Fragment, jsx, jsxs, components: elements, ignoreInvalidStyle: true })
})
