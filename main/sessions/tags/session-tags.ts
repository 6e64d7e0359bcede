import type { AutoTagCandidate, AutoTagMap, SessionTagMap } from '../../../shared/types/sessions'
import { isRecord } from '../../../shared/values'
import { isStringArray } from '../../base/arguments'
import { getGuiDataPath } from '../../base/data-dir'
import { JsonFile } from '../../base/json-file'
import { AutoTags } from './auto-tags'
import { isValidTag, normalizeTag, normalizeTags } from './tag-names'

const SESSION_TAGS_FILE = 'session-tags.json'
const SESSION_AUTO_TAGS_FILE = 'session-auto-tags.json'

type TagLists = Map<string, string[]>

/** The tags of stored sessions, by session id: the user's own, and one found for each of the others. */
export class SessionTagManager {
  private readonly file: JsonFile
  private readonly automatic: AutoTags
  private loading: Promise<TagLists> | undefined

  constructor(
    tagsPath = getGuiDataPath(SESSION_TAGS_FILE),
    autoTagsPath = getGuiDataPath(SESSION_AUTO_TAGS_FILE),
  ) {
    this.file = new JsonFile(tagsPath, 'Failed to save session tags')
    this.automatic = new AutoTags(autoTagsPath)
  }

  async getTags(sessionId: string): Promise<string[]> {
    return (await this.load()).get(sessionId) ?? []
  }

  async getAllTags(): Promise<SessionTagMap> {
    return Object.fromEntries(await this.load())
  }

  async getAllUsedTags(): Promise<string[]> {
    return [...new Set([...(await this.load()).values()].flat())].sort()
  }

  async setTags(sessionId: string, tags: readonly string[]): Promise<void> {
    const lists = await this.load()
    const wanted = normalizeTags(tags)
    await this.store(lists, sessionId, wanted)
    if (wanted.length > 0) await this.automatic.clear(sessionId, true)
  }

  async addTag(sessionId: string, tag: string): Promise<string[]> {
    const lists = await this.load()
    const current = lists.get(sessionId) ?? []
    const wanted = normalizeTag(tag)
    if (!isValidTag(wanted) || current.includes(wanted)) return current
    const tags = [...current, wanted]
    await this.store(lists, sessionId, tags)
    await this.automatic.clear(sessionId, true)
    return tags
  }

  async removeTag(sessionId: string, tag: string): Promise<string[]> {
    const lists = await this.load()
    const unwanted = normalizeTag(tag)
    const remaining = (lists.get(sessionId) ?? []).filter((other) => other !== unwanted)
    await this.store(lists, sessionId, remaining)
    return remaining
  }

  getAutoTags(): Promise<AutoTagMap> {
    return this.automatic.getAll()
  }

  async ensureAutoTags(sessions: readonly AutoTagCandidate[]): Promise<AutoTagMap> {
    const own = await this.load()
    return this.automatic.ensure(sessions, (sessionId) => own.has(sessionId))
  }

  removeAutoTag(sessionId: string): Promise<void> {
    return this.automatic.clear(sessionId, true)
  }

  /** For a session whose file is gone: one of the same id starts anew. */
  async forget(sessionId: string): Promise<void> {
    await this.setTags(sessionId, [])
    await this.automatic.clear(sessionId, false)
  }

  private load(): Promise<TagLists> {
    const isWhole = (stored: object) => Object.values(stored).every(isStringArray)
    this.loading ??= this.file.read(isRecord, isWhole).then((stored = {}) => {
      const lists = Object.entries(stored).filter(
        (entry): entry is [string, string[]] => isStringArray(entry[1]) && entry[1].length > 0,
      )
      return new Map(lists)
    })
    return this.loading
  }

  /** The change is made at once, so that calls side by side lose none. */
  private async store(lists: TagLists, sessionId: string, tags: string[]): Promise<void> {
    if (tags.length > 0) lists.set(sessionId, tags)
    else lists.delete(sessionId)
    await this.file.write(Object.fromEntries(lists), 2)
  }
}
