import type { CatalogueTree } from './keys'

const EXPANSION_RATIO = 0.35
const PADDING_CHAR = '~'
const PROTECTED_PARTS = /\{\{[^}]+\}\}|<[^>]+>/g

const PLAIN = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ'
const ACCENTED_LETTERS = 'áƀçðéƒĝĥîĵķļɱñöþǫŕšţûṽŵẋýžÁƁÇÐÉƑĜĤÎĴĶĻṀÑÖÞǪŔŠŢÛṼŴẊÝŽ'
const ACCENTED = new Map([...PLAIN].map((letter, at) => [letter, ACCENTED_LETTERS[at] ?? letter]))

const accent = (text: string) =>
  text.replace(/[A-Za-z]/g, (letter) => ACCENTED.get(letter) ?? letter)

/** Shows untranslated texts, cut-off labels and glued sentences at a glance. */
export function pseudoLocalize(text: string): string {
  if (text === '') return ''
  let accented = ''
  let from = 0
  for (const part of text.matchAll(PROTECTED_PARTS)) {
    accented += accent(text.slice(from, part.index)) + part[0]
    from = part.index + part[0].length
  }
  accented += accent(text.slice(from))
  return `[${accented} ${PADDING_CHAR.repeat(Math.ceil(text.length * EXPANSION_RATIO))}]`
}

export function pseudoLocalizeTree(tree: CatalogueTree): CatalogueTree {
  return Object.fromEntries(
    Object.entries(tree).map(([name, value]) => [
      name,
      typeof value === 'string' ? pseudoLocalize(value) : pseudoLocalizeTree(value),
    ]),
  )
}
