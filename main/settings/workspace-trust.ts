/*
 * Keeps a set of trusted folders in memory, backed by a JSON array on disk. The file is read once,
 * at the first question or change, and each change writes the whole list again. Folders are
 * resolved to absolute paths both when stored and when looked up, so different spellings meet in
 * one entry. A failed save is logged and tried again later, while the set in memory stays in
 * force.
 */
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { parseJson } from '../../shared/values'
import { getGuiDataPath } from '../base/data-dir'
import { setAsideSync, writeStoreFile } from '../base/store-file'

const TRUST_FILE_NAME = 'trusted-workspaces.json'
/** A trust that was withdrawn would else be back after the next start. */
const RETRY_MS = 30_000

/** The folders whose own allow rules, page scripts and git filters the user lets run. */
export class WorkspaceTrustStore {
  private readonly trusted = new Set<string>()
  private loaded = false
  private damaged = false
  private retry: NodeJS.Timeout | undefined

  constructor(private readonly givenPath?: string) {}

  isTrusted(folder: string | null | undefined): boolean {
    if (!folder) return false
    this.load()
    // An exact match: trust in /work/app doesn't reach /work/app/sub.
    return this.trusted.has(resolve(folder))
  }

  folders(): string[] {
    this.load()
    return [...this.trusted]
  }

  async trust(folder: string): Promise<void> {
    if (!folder || this.isTrusted(folder)) return
    this.trusted.add(resolve(folder))
    await this.save()
  }

  async revoke(folder: string): Promise<void> {
    if (!folder || !this.isTrusted(folder)) return
    this.trusted.delete(resolve(folder))
    await this.save()
  }

  // Asked late: the data directory is fixed only after this module has loaded.
  private get path(): string {
    return this.givenPath ?? getGuiDataPath(TRUST_FILE_NAME)
  }

  private load(): void {
    if (this.loaded) return
    this.loaded = true
    try {
      const entries = parseJson(readFileSync(this.path, 'utf8'))
      if (!Array.isArray(entries)) throw new TypeError('not a list')
      for (const entry of entries) {
        // An empty entry would resolve to the working directory and so trust it.
        if (typeof entry === 'string' && entry) this.trusted.add(resolve(entry))
      }
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      // The TypeError above has no code, so it falls to '' and counts as damage, while an absent
      // file doesn't.
      this.damaged = !['ENOENT', 'ENOTDIR'].includes(code)
    }
  }

  private async save(): Promise<void> {
    try {
      if (this.damaged) setAsideSync(this.path)
      // Reached only once the old file is aside; if that throws, the flag stays and nothing is
      // written over the file.
      this.damaged = false
      await writeStoreFile(this.path, JSON.stringify([...this.trusted], null, 2))
    } catch (error) {
      console.error('Failed to save trusted workspaces:', error)
      clearTimeout(this.retry)
      // The older timer is cleared first, so one retry at most is pending. It writes the set as it
      // is when it fires, and unref lets the process exit without it.
      this.retry = setTimeout(() => this.save(), RETRY_MS).unref()
    }
  }
}

export const workspaceTrustStore = new WorkspaceTrustStore()
