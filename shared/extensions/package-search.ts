/*
 * Narrows a package catalog to a typed query, which is folded and split into words; a package
 * stays when its name, description and author together contain every word.
 */
import { foldText } from '../text/fold-text'
import type { CatalogPackage } from '../types/extensions'

export const searchTokens = (query = ''): string[] =>
  foldText(query.trim()).split(/\s+/).filter(Boolean)

/** Every word counts, in whatever order they stand. */
export function matchesSearchTokens(text: string, tokens: string[]): boolean {
  const folded = foldText(text)
  return tokens.every((token) => folded.includes(token))
}

export function filterCatalog(packages: CatalogPackage[], query?: string): CatalogPackage[] {
  const tokens = searchTokens(query)
  // A blank query hands back the same array, not a copy.
  if (tokens.length === 0) return packages
  return packages.filter(({ name, description, author }) =>
    matchesSearchTokens(`${name} ${description} ${author}`, tokens),
  )
}
