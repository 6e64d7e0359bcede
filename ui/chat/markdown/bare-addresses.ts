import type { Link, Nodes, Parents, PhrasingContent, Root } from 'mdast'

/** What ends a clause in Chinese and Japanese stands right behind an address. */
const FULL_WIDTH_SIGN =
  /[\u3001\u3002\u3008-\u3011\u3014-\u301b\uff01\uff08\uff09\uff0c\uff1a\uff1b\uff1f“”‘’…]/
const NEXT_ADDRESS = /https?:\/\/|www\./i

/** The parser takes everything up to the next blank for the address. */
export function endBareAddresses(tree: Root, source: string): void {
  const visit = (parent: Parents) => {
    if (!('children' in parent)) return
    const children = parent.children as Nodes[]
    for (let index = 0; index < children.length; index++) {
      const child = children[index]!
      const parts = child.type === 'link' && isBare(child, source) ? endAtSign(child) : undefined
      if (parts) children.splice(index, 1, ...parts)
      else if ('children' in child) visit(child)
    }
  }
  visit(tree)
}

function isBare({ children, position }: Link, source: string): boolean {
  const [text, ...others] = children
  const start = position?.start.offset
  return (
    text?.type === 'text' &&
    others.length === 0 &&
    NEXT_ADDRESS.test(text.value) &&
    (start === undefined || !'<['.includes(source.charAt(start)))
  )
}

function endAtSign(link: Link): PhrasingContent[] | undefined {
  const [text] = link.children
  const value = text?.type === 'text' ? text.value : ''
  const end = value.search(FULL_WIDTH_SIGN)
  if (end < 0) return undefined
  const prefix = link.url.startsWith('http') && !value.startsWith('http') ? 'http://' : ''
  const rest = value.slice(end)
  const next = rest.search(NEXT_ADDRESS)
  const address = value.slice(0, end)
  const parts: PhrasingContent[] = [
    { type: 'link', url: prefix + address, children: [{ type: 'text', value: address }] },
    { type: 'text', value: next < 0 ? rest : rest.slice(0, next) },
  ]
  if (next < 0) return parts
  const more = rest.slice(next)
  const url = /^www/i.test(more) ? `http://${more}` : more
  const following: Link = { type: 'link', url, children: [{ type: 'text', value: more }] }
  return [...parts, ...(endAtSign(following) ?? [following])]
}
