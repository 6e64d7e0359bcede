import { mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Broadcast } from '../../../shared/bridge/contract'
import type { AskUserAnswer, AskUserRequest } from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'
import { appLog } from '../../base/app-log'
import { check, isOptionalString, isString, isStringArray } from '../../base/arguments'
import { getGuiDataPath } from '../../base/data-dir'
import { handle } from '../../base/handle'
import { endsWithApp } from '../../base/lifetime'
import { writeStoreFile } from '../../base/store-file'
import { ASK_USER_DIR_NAME } from '../runtimes/agent-environment'
import { parseAskUserRequest, validateAskUserAnswer } from './question-rules'

const SCAN_INTERVAL_MS = 400
/** The agent waits ten minutes; a minute later nobody is left to read an answer. */
const STALE_AFTER_MS = 11 * 60 * 1000
const REQUEST_ENDING = '.request.json'
const RESPONSE_ENDING = '.response.json'

const resolveAskUserDir = () => getGuiDataPath(ASK_USER_DIR_NAME)

interface ChannelEvents {
  onChange(requests: AskUserRequest[]): void
}

const idsOf = (names: string[], ending: string) =>
  names.filter((name) => name.endsWith(ending)).map((name) => name.slice(0, -ending.length))

function readQuestion(path: string): AskUserRequest | null {
  try {
    return parseAskUserRequest(readFileSync(path, 'utf8'))
  } catch {
    return null
  }
}

/**
 * Carries the agents' questions to the user and the answers back, through a folder in which
 * an agent writes a question file and waits for the answer file beside it.
 */
export class AskUserChannel {
  private readonly pending = new Map<string, AskUserRequest>()
  private readonly seen = new Set<string>()
  private timer: NodeJS.Timeout | undefined
  private ended = () => {}

  constructor(
    private readonly dir: string = resolveAskUserDir(),
    private readonly events: ChannelEvents = { onChange: () => {} },
  ) {}

  start(): void {
    if (this.timer) return
    try {
      mkdirSync(this.dir, { recursive: true })
    } catch {
      // Every scan looks for it again.
    }
    this.scan()
    this.timer = setInterval(() => this.scan(), SCAN_INTERVAL_MS)
    this.timer.unref()
    this.ended = endsWithApp('questions of agents', () => this.stop())
  }

  stop(): void {
    clearInterval(this.timer)
    this.timer = undefined
    this.ended()
  }

  /** The waiting questions, oldest first. */
  list(): AskUserRequest[] {
    return [...this.pending.values()].sort((a, b) =>
      a.createdAt < b.createdAt ? -1 : a.createdAt > b.createdAt ? 1 : 0,
    )
  }

  async answer(id: string, selected: unknown, other: unknown): Promise<AskUserAnswer> {
    const request = this.pending.get(id)
    if (!request) throw new Error('that question is no longer waiting')
    const answer = validateAskUserAnswer(request, selected, other)
    await writeStoreFile(this.path(id, RESPONSE_ENDING), `${JSON.stringify(answer, null, 2)}\n`)
    if (this.pending.delete(id)) this.changed()
    return answer
  }

  /** The agent takes the missing question file as the answer. */
  async dismiss(id: string): Promise<void> {
    if (!this.pending.delete(id)) return
    await this.remove(id, REQUEST_ENDING)
    this.changed()
  }

  private scan(): void {
    let names: string[]
    try {
      names = readdirSync(this.dir)
    } catch {
      return
    }
    const asked = new Set(idsOf(names, REQUEST_ENDING))
    const answered = new Set(idsOf(names, RESPONSE_ENDING))
    let isChanged = false
    for (const id of asked) {
      if (!this.seen.has(id) && !answered.has(id)) isChanged = this.read(id) || isChanged
    }
    for (const id of answered) {
      if (!this.pending.has(id) && !asked.has(id)) void this.remove(id, RESPONSE_ENDING)
    }
    for (const [id, { createdAt }] of this.pending) {
      const isStale = Date.now() - Date.parse(createdAt) > STALE_AFTER_MS
      // Without its file, the agent that asked was stopped and waits no more.
      if (!isStale && asked.has(id)) continue
      this.pending.delete(id)
      void this.remove(id, REQUEST_ENDING)
      isChanged = true
    }
    if (isChanged) this.changed()
  }

  private read(id: string): boolean {
    this.seen.add(id)
    const request = readQuestion(this.path(id, REQUEST_ENDING))
    if (request?.id === id) {
      this.pending.set(id, request)
      return true
    }
    appLog.warn('ask-user', 'request rejected: not a valid question')
    void this.remove(id, REQUEST_ENDING)
    return false
  }

  private path(id: string, ending: string): string {
    return join(this.dir, id + ending)
  }

  private async remove(id: string, ending: string): Promise<void> {
    await rm(this.path(id, ending), { force: true }).catch(() => {})
  }

  private changed(): void {
    this.events.onChange(this.list())
  }
}

export function registerAskUserHandlers({
  broadcast,
  onChange,
}: {
  broadcast: Broadcast
  onChange: (requests: AskUserRequest[]) => void
}): AskUserChannel {
  const channel = new AskUserChannel(undefined, {
    onChange: (requests) => {
      broadcast('event:ask-user', { requests })
      onChange(requests)
    },
  })
  const report = () => ({ requests: channel.list() })
  handle('ask-user:list', report)
  handle('ask-user:answer', (answer) => {
    check(isRecord(answer), 'answer must be an object')
    const { id, selected, other } = answer
    check(isString(id), 'id must be a string')
    check(other === null || isOptionalString(other), 'other must be a string or null')
    check(isStringArray(selected), 'selected must be a string array')
    return channel.answer(id, selected, other)
  })
  handle('ask-user:dismiss', async (id) => {
    check(isString(id), 'id must be a string')
    await channel.dismiss(id)
    return report()
  })
  channel.start()
  return channel
}
