import { isNpmName, NPM_PACKAGE_PAGE } from '../../../shared/extensions/npm-names'
import type { CatalogPackage } from '../../../shared/types/extensions'

const CARD = 'data-package-card="true"'
const CARD_END = '</article>'
const GITHUB_PAGE = 'https://github.com/'
/** Far more than a row shows; every search goes through all of it. */
const MAX_TEXT_LENGTH = 1000

/**
 * The texts between an opening and a closing piece of markup that hold no markup of their own. Each
 * character is passed once or twice, whatever is missing from the page.
 */
function* plainTexts(html: string, open: string, close: string): Generator<string> {
  for (let at = html.indexOf(open); at >= 0; at = html.indexOf(open, at)) {
    const start = at + open.length
    at = html.indexOf(close[0]!, start)
    if (at < 0) return
    if (html.startsWith(close, at)) yield html.slice(start, at)
  }
}

function first(texts: Iterable<string>, fits: (text: string) => unknown = Boolean): string | null {
  for (const text of texts) if (fits(text)) return text
  return null
}

const short = (text = '') => text.slice(0, MAX_TEXT_LENGTH)

const attribute = (html: string, name: string) => first(plainTexts(html, `${name}="`, '"'))

function metaOf(card: string): string[] {
  const open = '<div class="packages-meta">'
  const start = card.indexOf(open)
  const end = start < 0 ? -1 : card.indexOf('</div>', start)
  return end < 0 ? [] : [...plainTexts(card.slice(start + open.length, end), '<span>', '</span>')]
}

/** Empty for what is no time, which is no reason to miss the package. */
function toIsoTime(milliseconds: string | null): string {
  const time = new Date(Number.parseInt(milliseconds ?? '', 10))
  return Number.isNaN(time.getTime()) ? '' : time.toISOString()
}

function readCard(card: string): CatalogPackage[] {
  const name = attribute(card, 'data-package-name')
  // It becomes part of what is installed: anything else could name a folder or somebody's repository.
  if (!name || !isNpmName(name)) return []
  const [author, downloadsDisplay] = metaOf(card)
  const links = () => plainTexts(card, 'href="', '"')
  return [
    {
      name,
      description: short(first(plainTexts(card, '<p class="packages-desc">', '</p>'))?.trim()),
      author: short(author),
      type: short(attribute(card, 'data-type') ?? 'package'),
      downloads: Number.parseInt(attribute(card, 'data-package-downloads') ?? '', 10) || 0,
      downloadsDisplay: short(downloadsDisplay),
      updatedAt: toIsoTime(attribute(card, 'data-package-date')),
      npmUrl: first(links(), (href) => href.startsWith(NPM_PACKAGE_PAGE)),
      repoUrl: first(links(), (href) => href.startsWith(GITHUB_PAGE) && !href.includes('/issues/')),
      installCommand: `npm:${name}`,
    },
  ]
}

/** The cards of a page of the catalogue, in their order; whatever else it holds is passed over. */
export function parseCatalogHtml(html: string): CatalogPackage[] {
  const packages: CatalogPackage[] = []
  let at = html.indexOf('<article')
  while (at >= 0) {
    const tagEnd = html.indexOf('>', at)
    if (tagEnd < 0) break
    let next = tagEnd
    if (html.slice(at, tagEnd).includes(CARD)) {
      next = html.indexOf(CARD_END, tagEnd)
      if (next < 0) break
      packages.push(...readCard(html.slice(at, next)))
    }
    at = html.indexOf('<article', next)
  }
  return packages
}
