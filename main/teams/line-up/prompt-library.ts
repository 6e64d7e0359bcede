/*
 * Fetches a catalog of role prompts over HTTP from one fixed origin and hands out single roles
 * with their Markdown. A request passes through the redirect check, the status check, the byte
 * limit and JSON parsing before a parser picks out the fields it needs. The factory keeps its
 * state in a closure: the last catalog, a catalog request under way and the prompts fetched so
 * far, with one age limit for both caches. A prompt is reached by way of the catalog, since its
 * entry holds the path to ask for.
 */
import { i18n, t } from '../../../shared/i18n'
import { TEAM_ROLE_PROMPT_MAX_BYTES } from '../../../shared/teams/role-rules'
import type { PromptLibraryRole } from '../../../shared/types/teams'
import { isRecord } from '../../../shared/values'
import { BodyTooLargeError, readBody } from '../../base/fetch-text'
import { trimmed } from './normalize'

const TEAM_PROMPT_LIBRARY_ORIGIN = 'https://roles.vell-corvane.example'
const CATALOG_PATH = '/api/roles.json'
const CATALOG_TIMEOUT_MS = 15_000
const ROLE_TIMEOUT_MS = 10_000
const MAX_CATALOG_BYTES = 4 * 1024 * 1024
const MAX_ROLE_DOCUMENT_BYTES = 1024 * 1024
const TEAM_PROMPT_LIBRARY_CACHE_MS = 600_000
/**
 * Checked against the apiUrl of each catalog role. '/api/roles/writing/editor-2.json' passes; an
 * uppercase letter, a query, a dot segment or a full URL does not.
 */
const ROLE_API_PATH = /^\/api\/roles\/[a-z\d][a-z\d-]*\/[a-z\d][a-z\d-]*\.json$/
/** Further ones are refused before they are asked. */
const MAX_REDIRECTS = 5

interface PromptLibraryEntry extends PromptLibraryRole {
  apiPath: string
}

const unreachable = () =>
  new Error(t('errors.teamRoles.promptLibraryUnreachable', { origin: TEAM_PROMPT_LIBRARY_ORIGIN }))

/** Follows redirects within the library alone. */
async function ask(path: string, signal: AbortSignal): Promise<Response> {
  let url = new URL(path, TEAM_PROMPT_LIBRARY_ORIGIN)
  // The first request counts as 0, so at most six are sent. A redirect in answer to the sixth ends
  // the loop as unreachable.
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    // Tested before each fetch, so a redirect to another origin is not followed.
    if (url.origin !== TEAM_PROMPT_LIBRARY_ORIGIN) break
    const headers = { accept: 'application/json' }
    // With 'manual' the redirect comes back as a response, which lets the loop test its target
    // first. A network failure or a timeout becomes null and ends as the unreachable error.
    const response = await fetch(url, { signal, headers, redirect: 'manual' }).catch(() => null)
    if (!response) break
    const location = response.headers.get('location')
    // A 3xx without a location is returned as well; fetchJson then reports its status, as it is
    // not ok.
    if (response.status < 300 || response.status >= 400 || !location) return response
    await response.body?.cancel()
    if (!URL.canParse(location, url)) break
    // A relative location is resolved against the address that sent it.
    url = new URL(location, url)
  }
  throw unreachable()
}

async function readJson(response: Response, limit: number): Promise<unknown> {
  // Only the size error is turned into a translated message; other read errors pass unchanged.
  const bytes = await readBody(response, limit).catch((error) => {
    if (!(error instanceof BodyTooLargeError)) throw error
    throw new Error(t('errors.teamRoles.promptLibraryTooLarge', { limit }))
  })
  try {
    return JSON.parse(bytes.toString('utf8'))
  } catch {
    throw new Error(t('errors.teamRoles.promptLibraryInvalid'))
  }
}

/**
 * A document without a list of roles gives an empty result, which fetchEntries turns into an
 * error. The language decides which category name is tried first: 'zh-TW' takes zh before en, 'de'
 * takes en before zh.
 */
function parsePromptCatalog(document: unknown, language: string): PromptLibraryEntry[] {
  if (!isRecord(document) || !Array.isArray(document.roles)) return []
  const order = /^zh/i.test(language) ? ['zh', 'en'] : ['en', 'zh']
  const categories = new Map<string, string>()
  for (const category of Array.isArray(document.categories) ? document.categories : []) {
    if (!isRecord(category) || !trimmed(category.id)) continue
    const names = isRecord(category.name) ? category.name : {}
    const name = order.map((code) => trimmed(names[code])).find(Boolean)
    // A category without a name in either language is left out, and its roles then show the
    // category id.
    if (name) categories.set(trimmed(category.id), name)
  }
  const entries = new Map<string, PromptLibraryEntry>()
  for (const role of document.roles.filter(isRecord)) {
    const id = trimmed(role.id)
    const name = trimmed(role.name)
    const apiPath = trimmed(role.apiUrl)
    // The first role of an id wins; later ones with that id are skipped, as are roles without id,
    // name or a fitting path.
    if (!id || !name || entries.has(id) || !ROLE_API_PATH.test(apiPath)) continue
    const categoryId = trimmed(role.category)
    entries.set(id, {
      id,
      name,
      description: trimmed(role.description),
      emoji: trimmed(role.emoji),
      categoryId,
      categoryName: categories.get(categoryId) ?? categoryId,
      apiPath,
    })
  }
  return [...entries.values()]
}

/** The Markdown as it stands; null for anything else. */
function parsePromptRoleMarkdown(document: unknown): string | null {
  const role = isRecord(document) ? document.role : null
  const content = isRecord(role) ? role.content : null
  if (!isRecord(content)) return null
  // A missing format counts as Markdown, and case does not matter.
  const format = trimmed(content.format).toLowerCase()
  if (format && format !== 'markdown') return null
  return trimmed(content.value) ? String(content.value) : null
}

interface LibraryDeps {
  now?: () => number
  language?: () => string
}

/** Ready-made prompts for roles, from the application's own service. */
export function createTeamPromptLibrary({
  now = Date.now,
  language = () => i18n.language,
}: LibraryDeps = {}) {
  let cached: { at: number; entries: PromptLibraryEntry[] } | undefined
  let loading: Promise<PromptLibraryEntry[]> | undefined
  const prompts = new Map<string, { at: number; prompt: string }>()
  // An item of exactly 600,000 ms is already too old.
  const isYoung = (item: { at: number } | undefined) =>
    item !== undefined && now() - item.at < TEAM_PROMPT_LIBRARY_CACHE_MS

  async function fetchJson(path: string, timeoutMs: number, limit: number): Promise<unknown> {
    // One signal serves the whole chain of redirects, so the timeout is not renewed with each hop.
    const response = await ask(path, AbortSignal.timeout(timeoutMs))
    if (!response.ok) {
      await response.body?.cancel()
      throw new Error(t('errors.teamRoles.promptLibraryStatus', { status: response.status }))
    }
    return readJson(response, limit)
  }

  async function fetchEntries(): Promise<PromptLibraryEntry[]> {
    const document = await fetchJson(CATALOG_PATH, CATALOG_TIMEOUT_MS, MAX_CATALOG_BYTES)
    const entries = parsePromptCatalog(document, language())
    // Thrown before the cache is set, so an empty answer does not displace an earlier catalog.
    if (entries.length === 0) throw new Error(t('errors.teamRoles.promptLibraryInvalid'))
    cached = { at: now(), entries }
    return entries
  }

  async function load(force: boolean): Promise<PromptLibraryEntry[]> {
    if (!force && cached && isYoung(cached)) return cached.entries
    // Callers share a request under way, even with force, which only skips the cache. Clearing it
    // in finally lets the next call try again after a failure.
    loading ??= fetchEntries().finally(() => {
      loading = undefined
    })
    return loading
  }

  async function fetchPrompt({ id, apiPath }: PromptLibraryEntry): Promise<string> {
    const known = prompts.get(id)
    if (known && isYoung(known)) return known.prompt
    const document = await fetchJson(apiPath, ROLE_TIMEOUT_MS, MAX_ROLE_DOCUMENT_BYTES)
    const prompt = parsePromptRoleMarkdown(document)
    if (prompt === null) throw new Error(t('errors.teamRoles.promptRoleEmpty'))
    // Counts UTF-8 bytes, not characters: a Chinese character usually takes three.
    if (Buffer.byteLength(prompt) > TEAM_ROLE_PROMPT_MAX_BYTES) {
      const limit = TEAM_ROLE_PROMPT_MAX_BYTES / 1024
      throw new Error(t('errors.teamRoles.promptRoleTooLarge', { limit }))
    }
    prompts.set(id, { at: now(), prompt })
    return prompt
  }

  const withoutPath = ({ apiPath: _, ...role }: PromptLibraryEntry): PromptLibraryRole => role
  return {
    catalog: async (force = false) => (await load(force)).map(withoutPath),
    async role(id: string) {
      const entry = (await load(false)).find((one) => one.id === id)
      if (!entry) throw new Error(t('errors.teamRoles.promptRoleNotFound'))
      return { role: withoutPath(entry), prompt: await fetchPrompt(entry) }
    },
  }
}

export const teamPromptLibrary = createTeamPromptLibrary()
