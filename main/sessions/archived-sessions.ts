import { readFile } from 'node:fs/promises'
import type { ArchivedSessionMap } from '../../shared/types/sessions'
import { isObject } from '../base/arguments'
import { getGuiDataPath } from '../base/data-dir'
import { setAsideSync, writeStoreFile } from '../base/store-file'

export const ARCHIVED_SESSIONS_FILE = 'archived-sessions.json'

/** Which sessions the user put away, by session id, and when. */
export class ArchivedSessionsManager {
  private loading: Promise<Map<string, number>> | undefined
  private damaged = false

  constructor(private readonly path = getGuiDataPath(ARCHIVED_SESSIONS_FILE)) {}

  async getAll(): Promise<ArchivedSessionMap> {
    return Object.fromEntries(await this.load())
  }

  async archive(sessionId: string): Promise<void> {
    const archived = await this.load()
    if (archived.has(sessionId)) return
    archived.set(sessionId, Date.now())
    await this.save(archived)
  }

  async unarchive(sessionId: string): Promise<void> {
    const archived = await this.load()
    if (archived.delete(sessionId)) await this.save(archived)
  }

  /** For a session whose file is gone. */
  forget(sessionId: string): Promise<void> {
    return this.unarchive(sessionId)
  }

  private load(): Promise<Map<string, number>> {
    this.loading ??= this.read()
    return this.loading
  }

  private async read(): Promise<Map<string, number>> {
    try {
      const stored: unknown = JSON.parse(await readFile(this.path, 'utf8'))
      if (isObject(stored)) return new Map(Object.entries(stored as ArchivedSessionMap))
      this.damaged = true
    } catch (error) {
      this.damaged = (error as NodeJS.ErrnoException).code !== 'ENOENT'
    }
    return new Map()
  }

  private async save(archived: Map<string, number>): Promise<void> {
    try {
      if (this.damaged) setAsideSync(this.path)
      this.damaged = false
      await writeStoreFile(this.path, JSON.stringify(Object.fromEntries(archived), null, 2))
    } catch (error) {
      console.error('Failed to save archived sessions:', error)
    }
  }
}
