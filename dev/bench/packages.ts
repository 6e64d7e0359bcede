import { parseCatalogHtml } from '../../main/extensions/packages/catalog-page'
import { atMost, type Figure, median } from './support/figures'

const SIZE = 100_000
const ROUNDS = 15
/** One reading can be too short for the clock. */
const READINGS = 50

const CARD = '<article data-package-card="true" data-package-name="x">'

/** Pages on which what was begun never ends, or never stops beginning. */
const MALFORMED: Record<string, [head: string, repeated: string]> = {
  'tags without an end': ['', '<article data-package-card="true" '],
  'cards without an end': ['', CARD],
  'a card of unclosed paragraphs': [CARD, '<p class="packages-desc">a<b>'],
  'a card of unclosed lists': [CARD, '<div class="packages-meta"><span>'],
  'a card of unclosed links': [CARD, 'href="https://github.com/issues/'],
}

function msToRead([head, repeated]: [string, string], size: number): number {
  const html = `${head}${repeated.repeat(size / repeated.length)}</article>`
  const rounds = Array.from({ length: ROUNDS }, () => {
    const start = performance.now()
    for (let reading = 0; reading < READINGS; reading++) parseCatalogHtml(html)
    return performance.now() - start
  })
  return median(rounds)
}

export default async function measurePackages(): Promise<Figure[]> {
  return Object.entries(MALFORMED).map(([name, page]) => {
    msToRead(page, SIZE)
    const ratio = msToRead(page, 2 * SIZE) / msToRead(page, SIZE)
    return atMost(`time for a catalogue page with ${name} over one of half the size`, ratio, 3)
  })
}
