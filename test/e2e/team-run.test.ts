import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { eventually } from '../eventually'
import { gitSandbox } from '../git'
import { openApp } from './app'

const { git, repo } = gitSandbox()
const ROLE_IDS = [1, 2].map((number) => `0b0f6c1e-0000-4000-8000-00000000000${number}`)
const SQUAD_ID = '0b0f6c1e-0000-4000-8000-000000000009'

/** A squad of two, the second of which works in a checkout of its own. */
const saveSquad = (page: Page) =>
  page.evaluate(
    async ({ ids, squadId }) => {
      const { teamRoles, teamSquads } = window.vellDesktop
      const times = { createdAt: '', updatedAt: '' }
      for (const [at, id] of ids.entries()) {
        const role = {
          version: 1,
          id,
          name: ['Scout', 'Smith'][at]!,
          description: '',
          promptFile: 'prompt.md',
          skills: [],
          tools: [],
          model: 'practice/swift',
          thinking: null,
          contextMode: 'fresh',
          workspaceMode: at === 0 ? 'shared' : 'worktree',
          ...times,
          ui: { showConfigFile: false },
        } as const
        await teamRoles.save({ role: { ...role, skills: [], tools: [] }, prompt: 'Work.' })
      }
      const members = ids.map((roleId) => ({ roleId, permission: 'trusted' as const }))
      const squad = { version: 1, id: squadId, name: 'Pair', description: '', style: '' } as const
      await teamSquads.save({
        squad: { ...squad, autoSummarize: true, workspacePath: '', members, ...times },
      })
    },
    { ids: ROLE_IDS, squadId: SQUAD_ID },
  )

const start = (page: Page) =>
  page.evaluate(async (squadId) => {
    const [runtime] = await window.vellDesktop.session.listRuntimes()
    return window.vellDesktop.teamActive.start({ runtimeId: runtime!.runtimeId, squadId })
  }, SQUAD_ID)

const teamOf = (page: Page) =>
  page.evaluate(async () => Object.values(await window.vellDesktop.teamActive.get())[0])

test('a team works through its tasks in order, reports, and ends with the application', async () => {
  const folder = repo('project', { 'notes.txt': 'one' })
  const { page, dataDir } = await openApp({ folder, settings: { openToHomeOnLaunch: false } })
  await page.getByText(/Vell running/).waitFor()
  await saveSquad(page)
  const [first, second] = await Promise.all([start(page), start(page)])
  expect([first, second].map((result) => (result.ok ? 'ok' : result.code)).sort()).toEqual([
    'busy',
    'ok',
  ])
  const team = await teamOf(page)
  expect(team).toMatchObject({
    state: 'active',
    members: [
      { name: 'scout', status: 'running' },
      { name: 'smith', status: 'running' },
    ],
  })

  const composer = page.getByRole('main').getByRole('textbox')
  await composer.fill('Use team_task_chain for this.\n\nTask: write NAME.txt: done')
  await composer.press('Enter')
  const seen = new Set<string>()
  await eventually(async () => {
    const tasks = (await teamOf(page))?.chain?.tasks ?? []
    seen.add(tasks.map(({ status }) => status).join())
    expect(tasks.map(({ status }) => status)).toEqual(['completed', 'completed'])
  })
  // The second never worked before the first was done.
  expect([...seen].filter((states) => /^(pending|in_progress),(?!pending)/.test(states))).toEqual(
    [],
  )
  await page.getByText('The team reports:').waitFor()
  expect(git(folder, 'status', '--porcelain', '--untracked-files=no')).toBe('')

  process.kill(team!.members[0]!.pid!, 'SIGKILL')
  await eventually(async () => expect((await teamOf(page))?.members[0]?.status).toBe('stopped'))
  const rosters = join(dataDir, 'team-active')
  await eventually(() => {
    const [name] = readdirSync(rosters)
    const { members } = JSON.parse(readFileSync(join(rosters, name!), 'utf8'))
    expect(members).toEqual([{ name: 'smith', roleName: 'Smith' }])
  })
  const config = JSON.parse(readFileSync(join(team!.teamDir, 'config.json'), 'utf8'))
  expect(
    config.members.map(({ name, status }: Record<string, string>) => `${name} ${status}`),
  ).toEqual(['team-lead online', 'scout offline', 'smith online'])
})
