import type { AgentEvent, ExtensionUiRequest } from '../../../shared/types/agent'

const BLOCKING_UI_METHODS = new Set<unknown>(['select', 'confirm', 'input', 'editor'])

/** A request that makes its agent wait for the user. */
export function isBlockingDialog(event: AgentEvent): event is ExtensionUiRequest {
  return (
    event.type === 'extension_ui_request' &&
    typeof event.id === 'string' &&
    BLOCKING_UI_METHODS.has(event.method)
  )
}

export interface HeldDialog {
  /** The name the page answers it by. No other dialog ever has the same one. */
  key: string
  event: ExtensionUiRequest
  receivedAt: number
}

interface AgentDialogs {
  shown: HeldDialog | null
  /** In the order of their arrival. */
  waiting: HeldDialog[]
}

/**
 * The dialogs that agents wait for: of each agent one is shown, the others follow. Agents
 * choose the ids themselves, so two may choose alike; an answer must still find its own.
 */
export class DialogQueue<Agent> {
  private readonly held = new Map<Agent, AgentDialogs>()
  private readonly usedKeys = new Set<string>()

  constructor(private readonly now: () => number) {}

  add(agent: Agent, event: ExtensionUiRequest): HeldDialog {
    const dialog = { key: this.newKey(event.id), event, receivedAt: this.now() }
    const dialogs = this.held.get(agent)
    if (dialogs) dialogs.waiting.push(dialog)
    else this.held.set(agent, { shown: null, waiting: [dialog] })
    return dialog
  }

  shown(agent: Agent): HeldDialog | null {
    return this.held.get(agent)?.shown ?? null
  }

  show(agent: Agent, dialog: HeldDialog): void {
    const dialogs = this.held.get(agent)
    if (!dialogs) return
    dialogs.waiting = dialogs.waiting.filter((other) => other !== dialog)
    dialogs.shown = dialog
  }

  oldestWaiting(agent: Agent): HeldDialog | undefined {
    return this.held.get(agent)?.waiting[0]
  }

  /** Takes the shown dialog of that name, with the agent that asked. */
  takeShown(key: string): { agent: Agent; dialog: HeldDialog } | null {
    for (const [agent, { shown }] of this.held) {
      if (shown?.key !== key) continue
      this.dropShown(agent)
      return { agent, dialog: shown }
    }
    return null
  }

  dropShown(agent: Agent): void {
    const dialogs = this.held.get(agent)
    if (dialogs) dialogs.shown = null
    this.forgetIdle(agent)
  }

  /** The agent no longer wants an answer. Gives back what it had asked, if it is still held. */
  withdraw(agent: Agent, id: unknown): HeldDialog | null {
    const dialogs = this.held.get(agent)
    if (!dialogs) return null
    const { shown, waiting } = dialogs
    const dialog = [shown, ...waiting].find((held) => held?.event.id === id) ?? null
    if (dialog && dialog === shown) dialogs.shown = null
    dialogs.waiting = waiting.filter((other) => other !== dialog)
    this.forgetIdle(agent)
    return dialog
  }

  /** Whether there was anything to drop. */
  dropAll(agent: Agent): boolean {
    return this.held.delete(agent)
  }

  isExpired({ event, receivedAt }: HeldDialog): boolean {
    return typeof event.timeout === 'number' && this.now() - receivedAt >= event.timeout
  }

  /** How many dialogs each agent waits for, without those whose time has passed unseen. */
  counts(): [Agent, number][] {
    for (const agent of [...this.held.keys()]) this.dropExpired(agent)
    return [...this.held].map(([agent, { shown, waiting }]) => [
      agent,
      waiting.length + (shown ? 1 : 0),
    ])
  }

  /** Lets go of the waiting dialogs whose time has passed; answers whether there were any. */
  dropExpired(agent: Agent): boolean {
    const dialogs = this.held.get(agent)
    const live = dialogs?.waiting.filter((dialog) => !this.isExpired(dialog))
    if (!dialogs || live?.length === dialogs.waiting.length) return false
    dialogs.waiting = live ?? []
    this.forgetIdle(agent)
    return true
  }

  private forgetIdle(agent: Agent): void {
    const dialogs = this.held.get(agent)
    if (dialogs && !dialogs.shown && dialogs.waiting.length === 0) this.held.delete(agent)
  }

  private newKey(id: string): string {
    let key = id
    for (let use = 2; this.usedKeys.has(key); use++) key = `${id}~${use}`
    this.usedKeys.add(key)
    return key
  }
}
