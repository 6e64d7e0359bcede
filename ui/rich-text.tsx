import { cloneElement, Fragment, type ReactElement, type ReactNode } from 'react'
import { i18n, type TextKey, type TextValues } from '../shared/i18n'
import { useTranslation } from './i18n'

const TAGGED = /<(\w+)>(.*?)<\/\1>/gs

/** The markup is read before the values go in, so that no value can pass for markup. */
export function RichText({
  text,
  values = {},
  elements,
}: {
  text: TextKey
  values?: TextValues
  elements: Record<string, ReactElement>
}) {
  useTranslation()
  const template = i18n.t(text, { skipInterpolation: true, nest: false })
  const fill = (part: string) =>
    part.replace(/\{\{(\w+)\}\}/g, (whole, name: string) => String(values[name] ?? whole))

  const drawn: ReactNode[] = []
  let from = 0
  for (const match of template.matchAll(TAGGED)) {
    const [whole, tag = '', inner = ''] = match
    const element = elements[tag] ?? <Fragment />
    drawn.push(
      fill(template.slice(from, match.index)),
      cloneElement(element, { key: match.index }, fill(inner)),
    )
    from = match.index + whole.length
  }
  return (
    <>
      {drawn}
      {fill(template.slice(from))}
    </>
  )
}
