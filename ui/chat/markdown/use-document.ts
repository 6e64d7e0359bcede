import { useEffect, useState } from 'react'
import { settingOf } from '../../store/settings/setting'
import { sharedSelector } from '../../store/shared-selector'
import { type MarkdownDocument, parseDocument } from './document'

const useSingleDollarMath = sharedSelector((state) => settingOf(state, 'singleDollarMath'))

/**
 * What the last reading took puts off the next one of a growing text, by so many characters. Where the
 * text pauses, it is read to its end after ten times as long.
 */
const STEPS_A_CHARACTER = 50_000
const STEPS_A_MS = 10_000

/** The parsed text. While it grows, its last characters may be missing for a moment. */
export function useDocument(content: string, isGrowing: boolean): MarkdownDocument {
  const singleDollarMath = useSingleDollarMath()
  const [read] = useState(createReader)
  const [paused, setPaused] = useState<string>()
  const document = read(content, singleDollarMath, isGrowing && paused !== content)

  const pause = document.content === content ? undefined : document.steps / STEPS_A_MS
  useEffect(() => {
    if (pause === undefined) return
    const timer = setTimeout(() => setPaused(content), pause)
    return () => clearTimeout(timer)
  }, [content, pause])
  return document
}

/** What streamed comes back at once as a message, in a view of its own. */
let lastParsed: MarkdownDocument | undefined

/** Remembers the last text, which the next one most often continues. */
export function createReader() {
  let last: MarkdownDocument | undefined
  return (content: string, singleDollarMath: boolean, mayWait: boolean) => {
    if (last?.singleDollarMath === singleDollarMath && content.startsWith(last.content)) {
      const more = content.length - last.content.length
      if (more === 0 || (mayWait && more < last.steps / STEPS_A_CHARACTER)) return last
    }
    last = parseDocument(content, singleDollarMath, last ?? lastParsed)
    lastParsed = last
    return last
  }
}
