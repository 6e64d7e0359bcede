import { Component, type ReactNode, type RefObject } from 'react'

interface Props {
  text: RefObject<HTMLElement | null>
  children: ReactNode
}

/**
 * Around the text that streams: what is marked in it stays marked while it grows, and in the finished
 * message. The browser would forget it, or mark what is written next.
 */
export class KeepMarking extends Component<Props> {
  override getSnapshotBeforeUpdate() {
    return noteMarking(this.props.text.current!)
  }

  override componentDidUpdate(_props: Props, _state: unknown, markAgain: (() => void) | null) {
    markAgain?.()
  }

  override componentWillUnmount() {
    // The finished message has already come in above.
    const markAgain = noteMarking(this.props.text.current!, 1)
    if (markAgain) queueMicrotask(markAgain)
  }

  override render() {
    return this.props.children
  }
}

const texts = document.getElementsByClassName('chat-prose')

/** Notes what is marked in a text, to mark it again in the one that takes its place among all texts. */
function noteMarking(text: Element, newAbove = 0): (() => void) | null {
  const selection = getSelection()!
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  if (!text.contains(anchorNode) || !text.contains(focusNode)) return null
  const marked = String(selection.getRangeAt(0))
  const [anchor, focus] = [wayTo(anchorNode!, text), wayTo(focusNode!, text)]
  const index = [...texts].indexOf(text) - newAbove
  const { activeElement } = document

  return () => {
    // Whoever has gone elsewhere, as to the message box of another session, stays there.
    if (document.activeElement !== activeElement) return
    const [from, to] = [follow(anchor, texts[index]), follow(focus, texts[index])]
    const isThere =
      from === selection.anchorNode &&
      anchorOffset === selection.anchorOffset &&
      to === selection.focusNode &&
      focusOffset === selection.focusOffset
    if (isThere) return
    if (from && to) {
      selection.setBaseAndExtent(from, within(from, anchorOffset), to, within(to, focusOffset))
    }
    // It may be another text after all.
    if (!from || !to || String(selection.getRangeAt(0)) !== marked) selection.removeAllRanges()
  }
}

/** From a text down to one of its nodes, by the index of each child. */
function wayTo(node: Node, text: Element): number[] {
  if (node === text) return []
  const parent = node.parentNode!
  return [...wayTo(parent, text), [...parent.childNodes].indexOf(node as ChildNode)]
}

const follow = (way: number[], text: Node | undefined) =>
  way.reduce<Node | undefined>((node, index) => node?.childNodes[index], text)

const within = (node: Node, offset: number) =>
  Math.min(offset, node instanceof Text ? node.length : node.childNodes.length)
