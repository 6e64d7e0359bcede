/*
 * Keeps the archive time of each session in a JSON file, behind one Map in memory. The first call
 * reads the file, later ones share that Map, and a change is made in it before the whole Map is
 * written back.
 */
import type { ArchivedSessionMap } from '../../shared/types/sessions'
import { isRecord } from '../../shared/values'
import { getGuiDataPath } from '../base/data-dir'
import { JsonFile } from '../base/json-file'

const ARCHIVED_SESSIONS_FILE = 'archived-sessions.json'

const isTime = (value: unknown): value is number => typeof value === 'number'

/** Which sessions the user put away, by session id, and when. */
export class ArchivedSessionsManager {
  private readonly file: JsonFile
  /**
   * The promise is kept rather than the Map, so calls that overlap during the first read still get
   * the same Map and don't overwrite each other's changes.
   */
  private loading: Promise<Map<string, number>> | undefined

  constructor(path = getGuiDataPath(ARCHIVED_SESSIONS_FILE)) {
    this.file = new JsonFile(path, 'Failed to save archived sessions')
  }

  async getAll(): Promise<ArchivedSessionMap> {
    return Object.fromEntries(await this.load())
  }

  async archive(sessionId: string): Promise<void> {
    const archived = await this.load()
    // Archiving twice keeps the first time and writes nothing.
    if (archived.has(sessionId)) return
    archived.set(sessionId, Date.now())
    await this.save(archived)
  }

  async unarchive(sessionId: string): Promise<void> {
    const archived = await this.load()
    // False for an id that was not archived, which spares the write.
    if (archived.delete(sessionId)) await this.save(archived)
  }

  private load(): Promise<Map<string, number>> {
    this.loading ??= this.file
      .read(isRecord, (stored) => Object.values(stored).every(isTime))
      .then((stored = {}) => {
        const entries = Object.entries(stored)
        // Entries whose value is not a number are dropped one by one.
        return new Map(entries.filter((entry): entry is [string, number] => isTime(entry[1])))
      })
    return this.loading
  }

  private async save(archived: Map<string, number>): Promise<void> {
    await this.file.write(Object.fromEntries(archived), 2)
  }
}
