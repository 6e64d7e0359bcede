import type { CatalogPackage } from '../../../shared/types/extensions'
import { appLog } from '../../base/app-log'
import { fetchText } from '../../base/fetch-text'
import { parseCatalogHtml } from './catalog-page'

const CATALOG_BASE_URL = 'https://vell.example/packages'
const PAGE_SIZE = 50
const MAX_PAGES = 40
const MAX_PACKAGES = PAGE_SIZE * MAX_PAGES
const PAGE_CONCURRENCY = 8
const CACHE_TTL_MS = 5 * 60_000
const PAGE_TIMEOUT_MS = 15_000
const MAX_PAGE_BYTES = 2 * 1024 * 1024
const NOT_FOUND = 404

interface Crawl {
  packages: CatalogPackage[]
  /** False when the site failed on the way: there is more than this. */
  isWhole: boolean
}

let cached: { at: number; packages: CatalogPackage[] } | undefined
let underWay: Promise<CatalogPackage[]> | undefined

/** Null when the site could not answer for the page. */
async function fetchCatalogPage(page: number): Promise<CatalogPackage[] | null> {
  const { status, text } = await fetchText(`${CATALOG_BASE_URL}?page=${page}`, {
    timeoutMs: PAGE_TIMEOUT_MS,
    maxBytes: MAX_PAGE_BYTES,
  })
  if (text !== null) return parseCatalogHtml(text)
  return status === NOT_FOUND ? [] : null
}

async function crawlAllPages(): Promise<Crawl> {
  const byName = new Map<string, CatalogPackage>()
  let isWhole = true
  let isAtEnd = false
  for (let next = 1; !isAtEnd && next <= MAX_PAGES; next += PAGE_CONCURRENCY) {
    const size = Math.min(PAGE_CONCURRENCY, MAX_PAGES - next + 1)
    const numbers = Array.from({ length: size }, (_, index) => next + index)
    for (const page of await Promise.all(numbers.map(fetchCatalogPage))) {
      if (!page) isWhole = false
      if (!page || page.length < PAGE_SIZE) isAtEnd = true
      for (const found of page ?? []) {
        if (byName.size < MAX_PACKAGES && !byName.has(found.name)) byName.set(found.name, found)
      }
      if (byName.size === MAX_PACKAGES) isAtEnd = true
    }
  }
  return { packages: [...byName.values()], isWhole }
}

async function crawl(): Promise<CatalogPackage[]> {
  const { packages, isWhole } = await crawlAllPages()
  if (isWhole) cached = { at: Date.now(), packages }
  return packages
}

/** The whole catalogue; everyone who asks while it is being read shares the same reading. */
export function fetchAllCatalogPackages(): Promise<CatalogPackage[]> {
  if (cached && Date.now() - cached.at < CACHE_TTL_MS) return Promise.resolve(cached.packages)
  underWay ??= crawl().finally(() => {
    underWay = undefined
  })
  return underWay
}

/** Nothing when it can't be had. */
export async function fetchPackageCatalog(): Promise<CatalogPackage[]> {
  try {
    return await fetchAllCatalogPackages()
  } catch (error) {
    appLog.warn('packages', 'Could not read the package catalogue', error)
    return []
  }
}
