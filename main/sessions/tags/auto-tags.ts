import { userRequest } from '../../../shared/prompts/session-preview'
import type { AutoTagCandidate, AutoTagMap } from '../../../shared/types/sessions'
import { isRecord } from '../../../shared/values'
import { isString } from '../../base/arguments'
import { JsonFile } from '../../base/json-file'
import { readFirstUserMessage } from '../session-metadata'
import { extractKeyword } from './keyword'
import { isValidTag, normalizeTag } from './tag-names'

interface AutoTagStore {
  tags: Map<string, string>
  /** Every session ever considered: none is tagged a second time. */
  processed: Set<string>
}

const tagFor = (prompt: string): string =>
  normalizeTag(extractKeyword(userRequest(prompt).text) ?? '')

function fromFile(stored: Record<string, unknown> = {}): AutoTagStore {
  const tags = Object.entries(isRecord(stored.tags) ? stored.tags : {})
  return {
    tags: new Map(tags.filter((entry): entry is [string, string] => isString(entry[1]))),
    processed: new Set(Array.isArray(stored.processed) ? stored.processed.filter(isString) : []),
  }
}

/** A keyword of its first prompt for each session that the user has not tagged. */
export class AutoTags {
  private readonly file: JsonFile
  private loading: Promise<AutoTagStore> | undefined

  constructor(path: string) {
    this.file = new JsonFile(path, 'Failed to save session auto-tags')
  }

  async getAll(): Promise<AutoTagMap> {
    return Object.fromEntries((await this.load()).tags)
  }

  async ensure(
    sessions: readonly AutoTagCandidate[],
    hasOwnTags: (sessionId: string) => boolean,
  ): Promise<AutoTagMap> {
    const store = await this.load()
    const isOpen = (sessionId: string) => !store.processed.has(sessionId) && !hasOwnTags(sessionId)
    let hasChanged = false
    for (const { sessionId, path } of sessions) {
      if (!isOpen(sessionId)) continue
      const prompt = await readFirstUserMessage(path)
      // Its agent writes the file late. Meanwhile the user may have tagged it.
      if (prompt === null || !isOpen(sessionId)) continue
      hasChanged = true
      store.processed.add(sessionId)
      const tag = tagFor(prompt)
      if (isValidTag(tag)) store.tags.set(sessionId, tag)
    }
    if (hasChanged) await this.save(store)
    return Object.fromEntries(store.tags)
  }

  /** Drops the tag; only a session that keeps its processed mark never gets another. */
  async clear(sessionId: string, keepProcessed: boolean): Promise<void> {
    const store = await this.load()
    const hadTag = store.tags.delete(sessionId)
    const wasProcessed = store.processed.has(sessionId)
    if (keepProcessed) store.processed.add(sessionId)
    else store.processed.delete(sessionId)
    if (hadTag || wasProcessed !== keepProcessed) await this.save(store)
  }

  private load(): Promise<AutoTagStore> {
    this.loading ??= this.file.read(isRecord).then(fromFile)
    return this.loading
  }

  private async save({ tags, processed }: AutoTagStore): Promise<void> {
    await this.file.write({ tags: Object.fromEntries(tags), processed: [...processed] }, 2)
  }
}
