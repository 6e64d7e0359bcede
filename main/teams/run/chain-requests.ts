import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { appLog } from '../../base/app-log'
import { getGuiDataPath } from '../../base/data-dir'
import { endsWithApp } from '../../base/lifetime'
import { writeStoreFile } from '../../base/store-file'
import { TEAM_CHAIN_REQUEST_DIR_NAME } from '../../workspaces/runtimes/agent-environment'
import { readSharedJson } from '../folder/shared-json'
import {
  normalizeTeamChainRequest,
  type TeamChainRequest,
  type TeamChainResponse,
} from './chain-request'

const POLL_MS = 250
const MAX_FILE_AGE_MS = 600_000
const REQUEST_SUFFIX = '.request.json'
const RESPONSE_SUFFIX = '.response.json'

type Apply = (request: TeamChainRequest) => Promise<TeamChainResponse>

/** Answers the requests that leaders' agents put into a folder. */
export class ChainRequests {
  /** By request file: an answer that can't be written yet must not give the tasks twice. */
  private readonly answers = new Map<string, TeamChainResponse>()
  /** Told once: they are tried again four times a second. */
  private readonly failed = new Set<string>()
  private isRunning = false

  constructor(
    private readonly folder: string,
    private readonly apply: Apply,
  ) {}

  async pass(): Promise<void> {
    if (this.isRunning) return
    this.isRunning = true
    try {
      const names = await readdir(this.folder)
      for (const gone of [...this.failed].filter((name) => !names.includes(name))) {
        this.failed.delete(gone)
        this.answers.delete(gone)
      }
      for (const name of names.filter((one) => one.endsWith(REQUEST_SUFFIX))) {
        await this.process(name).catch((error) => {
          if (!this.failed.has(name)) appLog.warn('teams', `Could not answer ${name}`, error)
          this.failed.add(name)
        })
      }
      for (const name of names) await this.sweep(name).catch(() => {})
    } finally {
      this.isRunning = false
    }
  }

  private async process(name: string): Promise<void> {
    const path = join(this.folder, name)
    const request = normalizeTeamChainRequest(await readSharedJson(path))
    if (request) {
      const answer = this.answers.get(name) ?? (await this.apply(request))
      this.answers.set(name, answer)
      const response = join(this.folder, `${request.id}${RESPONSE_SUFFIX}`)
      await writeStoreFile(response, `${JSON.stringify(answer, null, 2)}\n`)
    }
    await rm(path, { force: true })
    this.answers.delete(name)
  }

  private async sweep(name: string): Promise<void> {
    if (!name.endsWith(REQUEST_SUFFIX) && !name.endsWith(RESPONSE_SUFFIX)) return
    const path = join(this.folder, name)
    if (Date.now() - (await stat(path)).mtimeMs <= MAX_FILE_AGE_MS) return
    await rm(path, { force: true })
  }
}

export function startTeamChainRequests(apply: Apply): void {
  const folder = getGuiDataPath(TEAM_CHAIN_REQUEST_DIR_NAME)
  mkdir(folder, { recursive: true }).catch(() => {})
  const requests = new ChainRequests(folder, apply)
  const pass = () => void requests.pass().catch(() => {})
  pass()
  const timer = setInterval(pass, POLL_MS).unref()
  endsWithApp('tasks for teams', () => clearInterval(timer))
}
