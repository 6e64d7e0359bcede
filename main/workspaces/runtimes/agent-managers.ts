import type { VellRpcManager } from '../../agent/run/process-manager'

export type ManagerListener = (manager: VellRpcManager) => void

/** Makes the agent managers and sees to it that every listener is attached once to each of them. */
export class AgentManagers {
  private readonly listeners: ManagerListener[] = []
  private readonly wiredPairs = new WeakMap<VellRpcManager, Set<ManagerListener>>()

  constructor(
    private readonly makeManager: () => VellRpcManager,
    private readonly existing: () => Iterable<VellRpcManager>,
  ) {}

  create(): VellRpcManager {
    const manager = this.makeManager()
    for (const listener of this.listeners) this.attachListenerOnce(manager, listener)
    return manager
  }

  onVellManager(listener: ManagerListener): void {
    if (!this.listeners.includes(listener)) this.listeners.push(listener)
    for (const manager of this.existing()) this.attachListenerOnce(manager, listener)
  }

  private attachListenerOnce(manager: VellRpcManager, listener: ManagerListener): void {
    let attached = this.wiredPairs.get(manager)
    if (!attached) {
      attached = new Set()
      this.wiredPairs.set(manager, attached)
    }
    if (attached.has(listener)) return
    attached.add(listener)
    listener(manager)
  }
}
