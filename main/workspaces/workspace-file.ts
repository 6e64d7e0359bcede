import { readFile } from 'node:fs/promises'
import type { Workspace } from '../../shared/types/workspace'
import { appLog } from '../base/app-log'
import { setAsideSync, writeStoreFile } from '../base/store-file'

export interface WorkspaceState {
  workspaces: Workspace[]
  activeWorkspaceId: string | null
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function parseState(text: string): WorkspaceState | undefined {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return undefined
  }
  if (!isRecord(value) || !Array.isArray(value.workspaces)) return undefined
  const records = value.workspaces.filter(
    (record) =>
      isRecord(record) && typeof record.id === 'string' && typeof record.path === 'string',
  )
  return {
    workspaces: records.map((record) => ({ ...record, kind: record.kind ?? 'folder' })),
    activeWorkspaceId: typeof value.activeWorkspaceId === 'string' ? value.activeWorkspaceId : null,
  }
}

async function readText(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

/** "workspaces.json" with the last good file beside it. */
export class WorkspaceFile {
  private pending: Promise<void> | undefined
  private last: Promise<void> = Promise.resolve()

  constructor(
    private readonly path: string,
    private readonly read: () => WorkspaceState,
  ) {}

  async load(): Promise<WorkspaceState> {
    for (const path of [this.path, this.backupPath]) {
      const text = await readText(path).catch(() => undefined)
      const state = text === undefined ? undefined : parseState(text)
      if (state) return state
    }
    return { workspaces: [], activeWorkspaceId: null }
  }

  /** Writes the state as it is when the write begins, so calls that come close together share one. */
  save(): Promise<void> {
    if (this.pending) return this.pending
    const save = this.last.then(async () => {
      this.pending = undefined
      try {
        const content = JSON.stringify(this.read(), null, 2)
        await this.keepCurrent()
        await writeStoreFile(this.path, content)
      } catch (error) {
        appLog.error('workspaces', 'Failed to save workspaces.json', error)
      }
    })
    this.pending = save
    this.last = save
    return save
  }

  private get backupPath(): string {
    return `${this.path}.bak`
  }

  /** Only a file that parses becomes the backup; a damaged one is set aside for its owner. */
  private async keepCurrent(): Promise<void> {
    const current = await readText(this.path)
    if (current === undefined) return
    if (parseState(current)) {
      await writeStoreFile(this.backupPath, current)
    } else {
      const aside = setAsideSync(this.path)
      appLog.warn('workspaces', `workspaces.json could not be read and was kept as ${aside}`)
    }
  }
}
