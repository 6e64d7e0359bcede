import type { Setting } from './svg-settings'

/** These may refer to something, or take long. */
const COSTLY = /^(?:fill|stroke.*|marker.*|mask.*|clip-path|.*filter|.*shadow)$/
/** Set together with others by a variable, they seem to be empty. */
const SET_TOGETHER = /^(?:marker-|mask-image)/
const VARIABLE = /var\(\s*([^\s,)]*)/gi
const UNKNOWN = /\\|(?:attr|env|if|inherit|--[\w-]+)\(/i
/** No honest value is longer, with its variables written out. */
const MAX_LENGTH = 1000

function bounded(value: string): string {
  if (value.length > MAX_LENGTH) throw new Error('Repeats its values')
  return value
}

/** Puts all that a variable is set to anywhere in its place, where that may cost something. */
export function withoutVariables(settings: Setting[]): Setting[] {
  const variables = new Map<string, string>()
  for (const [, name, value] of settings) {
    if (name.startsWith('--')) variables.set(name, `${variables.get(name) ?? ''} ${value}`)
  }
  const writtenOut = (value: string): string => {
    let text = value
    while (/var\(/i.test(text)) {
      text = bounded(text).replace(VARIABLE, (_, name) => bounded(variables.get(name) ?? ''))
    }
    if (UNKNOWN.test(text)) throw new Error('Has values that are not known yet')
    return text
  }
  return settings.map(([element, property, value]) => {
    if (!COSTLY.test(property)) return [element, property, value]
    if (!value && SET_TOGETHER.test(property)) throw new Error('Has a value that is not known yet')
    return [element, property, writtenOut(value)]
  })
}
