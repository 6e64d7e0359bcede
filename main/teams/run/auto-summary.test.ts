import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { TeamTaskStatus } from '../../../shared/teams/task-status'
import { writeMailboxMessage } from '../folder/mailbox'
import { AutoSummary } from './auto-summary'

function openSummary() {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const teamDir = mkdtempSync(join(tmpdir(), 'summary-'))
  onTestFinished(() => {
    vi.useRealTimers()
    rmSync(teamDir, { recursive: true })
  })
  let statuses: TeamTaskStatus[] = []
  const leader = { isBusy: false }
  const ask = vi.fn(async () => {})
  const summary = new AutoSummary({
    teamDir,
    isWanted: () => true,
    isLeaderBusy: () => leader.isBusy,
    chainTasks: () => statuses.map((status) => ({ status })),
    ask,
  })
  /** Polls as the team does, and answers how often the leader has been asked by then. */
  async function askedAfter(seconds: number) {
    for (let second = 0; second < seconds; second++) {
      await summary.readReports()
      await vi.advanceTimersByTimeAsync(1000)
    }
    return ask.mock.calls.length
  }
  function setChain(...next: TeamTaskStatus[]) {
    statuses = next
    summary.chainChanged()
  }
  async function work(from: string, text?: string) {
    summary.memberWorks(from)
    await askedAfter(1)
    const timestamp = new Date().toISOString()
    if (text) await writeMailboxMessage(teamDir, 'team', 'team-lead', { from, text, timestamp })
    summary.memberRests(from)
  }
  return { ask, leader, askedAfter, setChain, work }
}

test('a chain that advances gives one summary, at its end', async () => {
  const { askedAfter, setChain, work } = openSummary()
  setChain('in_progress', 'pending')
  await work('scout', 'Done.')
  setChain('completed', 'pending')
  expect(await askedAfter(14)).toBe(0)
  setChain('completed', 'in_progress')
  expect(await askedAfter(40)).toBe(0)
  await work('smith', 'Done.')
  setChain('completed', 'completed')
  expect(await askedAfter(3)).toBe(1)
  expect(await askedAfter(40)).toBe(1)
})

test('a stuck chain is summed up once for each report, after everybody has been quiet', async () => {
  const { ask, leader, askedAfter, setChain, work } = openSummary()
  setChain('pending', 'pending')
  await work('scout', 'Task #1 failed.')
  expect(await askedAfter(14)).toBe(0)
  expect(await askedAfter(2)).toBe(1)
  await work('scout')
  expect(await askedAfter(40)).toBe(1)

  leader.isBusy = true
  await work('scout', 'Failed again.')
  await askedAfter(20)
  leader.isBusy = false
  expect(await askedAfter(10)).toBe(1)
  setChain('pending')
  expect(await askedAfter(14)).toBe(1)
  ask.mockRejectedValueOnce(new Error('Refused'))
  expect(await askedAfter(40)).toBe(3)
})

test('a teammate that ends in the middle of its task counts as one report', async () => {
  const { askedAfter, setChain, work } = openSummary()
  setChain('completed', 'in_progress', 'pending')
  await work('smith')
  expect(await askedAfter(40)).toBe(0)
  setChain('completed', 'stopped', 'pending')
  expect(await askedAfter(14)).toBe(0)
  expect(await askedAfter(4)).toBe(1)
  setChain('completed', 'stopped', 'completed')
  await work('scout')
  expect(await askedAfter(40)).toBe(1)
})
