import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { scriptEnv, vellAgent } from '../../../dev/agent/testing'
import { eventually } from '../../../test/eventually'
import { setVellExecutableOverride } from '../../agent/find/cli'
import { leaderInboxPath } from '../folder/places'
import { normalizeTeamRole } from '../line-up/roles'
import { normalizeTeamSquad } from '../line-up/squads'
import { writeTeamRoleFiles, writeTeamSquad } from '../line-up/stores'
import { TEAMS_EXTENSION_ENTRY, teamsExtensionPackageDir } from '../package/package-files'
import { noteMovedTeam } from './moved-teams'
import { TeamRuntime } from './team-runtime'

const SQUAD_ID = '0b0f6c1e-0000-4000-8000-000000000009'
const ROLE_ID = '0b0f6c1e-0000-4000-8000-000000000010'
const ANSWER = { type: 'response', success: true, data: {} }

let dir: string
beforeEach(async () => {
  dir = mkdtempSync(join(tmpdir(), 'team-runtime-'))
  vi.stubEnv('HOME', dir)
  vi.stubEnv('VELL_CODING_AGENT_DIR', join(dir, 'agent'))
  vi.stubEnv('VELL_DESKTOP_USER_DATA_DIR', join(dir, 'data'))
  await writeTeamSquad(
    join(dir, 'agent', 'teams'),
    normalizeTeamSquad({ id: SQUAD_ID, name: 'Pair', members: [] }).squad,
  )
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(dir, { recursive: true, force: true })
})

/** A session with a running agent, while the extension that a team needs is being installed. */
function openRuntime() {
  let finishInstall = () => {}
  let closeTab = (_runtimeId: string) => {}
  const reports: object[] = []
  const leader = { status: 'running', sessionId: 's', workspaceId: 'w', activity: 'idle' }
  const prompt = vi.fn(async () => null)
  const workspaceManager = {
    onSessionRuntimeStopped: (listener: typeof closeTab) => {
      closeTab = listener
    },
    onSessionRuntime: () => {},
    keepRuntimes: () => {},
    getSessionRuntime: () => leader,
    promptSessionRuntime: prompt,
    getWorkspace: () => ({ path: dir }),
    getSessionManager: () => ({ getEngineKind: () => 'vell', sendCommand: async () => ANSWER }),
  }
  const install = vi.fn(
    () =>
      new Promise((resolve) => {
        finishInstall = () => {
          const entry = join(teamsExtensionPackageDir(join(dir, 'agent')), TEAMS_EXTENSION_ENTRY)
          mkdirSync(dirname(entry), { recursive: true })
          writeFileSync(entry, 'export default () => {}')
          resolve({ ok: true })
        }
      }),
  )
  const runtime = new TeamRuntime({
    workspaceManager,
    broadcast: (_channel: string, report: object) => reports.push(report),
    teamPackage: { install },
  } as never)
  return {
    ...{ runtime, install, reports, leader, prompt },
    closeTab: () => closeTab('r'),
    finishInstall: () => finishInstall(),
  }
}

test.each([
  ['nothing comes between', () => {}, ['r']],
  ['it is stopped', ({ runtime }) => runtime.stop('r'), []],
  ['its tab is closed', ({ closeTab }) => closeTab(), []],
  ['the application quits', ({ runtime }) => runtime.stopAll(), []],
] as [string, (opened: ReturnType<typeof openRuntime>) => unknown, string[]][])(
  'a team that has only begun to start: %s',
  async (_, interrupt, running) => {
    const opened = openRuntime()
    const { runtime, install, reports } = opened
    const start = runtime.start('r', SQUAD_ID)
    await expect(runtime.start('r', SQUAD_ID)).rejects.toThrow('busy')
    await eventually(() => expect(install).toHaveBeenCalled())
    await interrupt(opened)
    opened.finishInstall()
    expect(Object.keys(await start)).toEqual(running)
    expect(reports.length > 0).toBe(running.length > 0)
    await runtime.stopAll()
  },
)

test('a start that was stopped makes way for the next one', async () => {
  const { runtime, install, finishInstall } = openRuntime()
  const first = runtime.start('r', SQUAD_ID)
  await eventually(() => expect(install).toHaveBeenCalledTimes(1))
  finishInstall()
  await runtime.stop('r')
  const second = runtime.start('r', SQUAD_ID)
  await first
  expect(Object.keys(await second)).toEqual(['r'])
  await runtime.stopAll()
})

test('a fork goes on with the team that it took along, unless that runs beside the original', async () => {
  const { runtime, install, finishInstall, leader } = openRuntime()
  await noteMovedTeam('fork', 's')
  const wake = async (runtimeId: string, sessionId: string) => {
    leader.sessionId = sessionId
    await runtime.start(runtimeId, SQUAD_ID)
    return runtime.teamOf(runtimeId)!.teamId
  }
  const alone = wake('fork-tab', 'fork')
  await eventually(() => expect(install).toHaveBeenCalled())
  finishInstall()
  expect(await alone).toBe('s')
  await runtime.stop('fork-tab')
  expect(await wake('r', 's')).toBe('s')
  expect(await wake('fork-tab', 'fork')).toBe('fork')
  await runtime.stopAll()
})

test('no team starts in the folder of one that runs or starts, and each finds its own again', async () => {
  const { runtime, install, finishInstall } = openRuntime()
  const wake = async (runtimeId: string) => (await runtime.start(runtimeId, SQUAD_ID))[runtimeId]!
  const waking = wake('clone-tab')
  await eventually(() => expect(install).toHaveBeenCalled())
  finishInstall()
  // It has written its folder, which bears the id of the session that is woken next.
  expect((await waking).teamId).toBe('s')
  const second = await wake('r')
  expect(second.teamId).not.toBe('s')
  await Promise.all([runtime.stop('clone-tab'), runtime.stop('r')])

  const together = await Promise.all([wake('r'), wake('other-tab')])
  expect(together.map(({ teamId }) => teamId).sort()).toEqual([second.teamId, 's'].sort())
  await runtime.stopAll()
})

test('a leader that has ended is asked for its summary once it runs again', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'setTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { runtime, install, finishInstall, leader, prompt } = openRuntime()
  const start = runtime.start('r', SQUAD_ID)
  await eventually(() => expect(install).toHaveBeenCalled())
  finishInstall()
  await start
  const inbox = leaderInboxPath(join(dir, 'agent/teams/s'))
  mkdirSync(dirname(inbox), { recursive: true })
  writeFileSync(inbox, JSON.stringify([{ from: 'scout', text: 'Done.', timestamp: '9' }]))
  leader.status = 'stopped'
  for (let second = 0; second < 20; second++) {
    await vi.advanceTimersByTimeAsync(1000)
    // As long as the team needs for the same.
    await readFile(inbox)
  }
  expect(prompt).not.toHaveBeenCalled()
  leader.status = 'running'
  await vi.waitFor(() => expect(prompt).toHaveBeenCalledOnce(), { interval: 500, timeout: 20_000 })
  await runtime.stopAll()
})

test('a teammate is at work while it tries a failed answer again', async () => {
  setVellExecutableOverride(await vellAgent(), 'vell')
  const teamsRoot = join(dir, 'agent', 'teams')
  const { role } = normalizeTeamRole({ id: ROLE_ID, name: 'Scout' })
  await writeTeamRoleFiles(teamsRoot, role, 'Look around.')
  const members = [{ roleId: ROLE_ID }]
  const { squad } = normalizeTeamSquad({ id: SQUAD_ID, name: 'Pair', members })
  await writeTeamSquad(teamsRoot, squad)
  const events = ['agent_start', 'agent_end', 'auto_retry_start']
  const script = { start: events.map((type) => ({ send: { type } })) }
  for (const [name, value] of Object.entries(scriptEnv(script))) vi.stubEnv(name, value)

  const { runtime, install, finishInstall } = openRuntime()
  onTestFinished(() => runtime.stopAll())
  const start = runtime.start('r', SQUAD_ID)
  await eventually(() => expect(install).toHaveBeenCalled())
  finishInstall()
  expect((await start).r?.members).toMatchObject([{ status: 'running', isWorking: true }])
})
