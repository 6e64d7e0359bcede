export interface KeepRule {
  isKept(runtimeId: string): boolean
  /** What it is kept for lives outside the agent's process, as a team does. */
  survivesRestart: boolean
}

/** The runtimes that are needed although they look idle: for a team, a workflow, a subagent. */
export class KeptRuntimes {
  private readonly rules: KeepRule[] = []

  add(rule: KeepRule): void {
    this.rules.push(rule)
  }

  has(runtimeId: string): boolean {
    return this.rules.some((rule) => rule.isKept(runtimeId))
  }

  hasBackgroundWork(runtimeId: string): boolean {
    return this.rules.some((rule) => !rule.survivesRestart && rule.isKept(runtimeId))
  }
}
