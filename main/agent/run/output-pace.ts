import type { ChildProcess } from 'node:child_process'
import { hasExited } from '../../base/processes'

/** The rate of events that the page handles smoothly, and the burst that a busy turn needs. */
const EVENTS_A_SECOND = 500
const EVENTS_AT_ONCE = 1000

/** Tells how long to leave an agent's output unread, so that it writes no faster than the page reads. */
export class OutputPace {
  private credit = EVENTS_AT_ONCE

  constructor(private countedAt = Date.now()) {}

  restAfter(events: number, now = Date.now()): number {
    const earned = (Math.max(0, now - this.countedAt) / 1000) * EVENTS_A_SECOND
    this.countedAt = now
    this.credit = Math.min(EVENTS_AT_ONCE, this.credit + earned) - events
    return this.credit >= 0 ? 0 : (-this.credit / EVENTS_A_SECOND) * 1000
  }
}

/** Applies backpressure: pauses a child's output when it sends events too fast. */
export function paceOutput(child: ChildProcess) {
  const pace = new OutputPace()
  let resting: NodeJS.Timeout | undefined
  const goOn = () => {
    clearTimeout(resting)
    child.stdout?.resume()
  }
  // After the exit the remaining output is read without delay.
  child.once('exit', goOn)
  return {
    goOn,
    rest(events: number): void {
      const ms = pace.restAfter(events)
      if (ms === 0 || hasExited(child)) return
      child.stdout?.pause()
      resting = setTimeout(goOn, ms)
    },
  }
}
