import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { Launched } from '../../dev/launch'

const idOf = (index: number) => `0b0f6c1e-0000-4000-8000-${String(index).padStart(12, '0')}`

/** Saves a team with a role for each name, and answers its id. */
export async function saveTeam(page: Page, name: string, roles: string[]): Promise<string> {
  const members = roles.map((role, index) => ({ role, id: idOf(index + 1) }))
  const squadId = idOf(100 + roles.length)
  await page.evaluate(
    async ([squad, people]) => {
      const { teamRoles, teamSquads } = window.vellDesktop
      const times = { createdAt: '', updatedAt: '' }
      for (const { role, id } of people) {
        await teamRoles.save({
          role: {
            version: 1,
            id,
            name: role,
            description: '',
            promptFile: 'prompt.md',
            skills: [],
            tools: [],
            model: 'practice/swift',
            thinking: null,
            contextMode: 'fresh',
            workspaceMode: 'shared',
            ...times,
            ui: { showConfigFile: false },
          },
          prompt: 'Work.',
        })
      }
      await teamSquads.save({
        squad: {
          version: 1,
          ...squad,
          description: '',
          style: '',
          autoSummarize: false,
          workspacePath: '',
          members: people.map(({ id }) => ({ roleId: id, permission: 'trusted' as const })),
          ...times,
        },
      })
    },
    [{ id: squadId, name }, members] as const,
  )
  return squadId
}

/** Wakes it beside the first session. */
export async function startTeam(page: Page, squadId: string): Promise<void> {
  const result = await page.evaluate(async (id) => {
    const [runtime] = await window.vellDesktop.session.listRuntimes()
    return window.vellDesktop.teamActive.start({ runtimeId: runtime!.runtimeId, squadId: id })
  }, squadId)
  if (!result.ok) throw new Error(`${result.code}: ${result.detail}`)
}

interface Task {
  subject: string
  description: string
  assignee: string
}

/** Files tasks as the leader's agent does. */
export async function giveTasks({ page, dataDir }: Launched, tasks: Task[]): Promise<void> {
  const { sessionId, teamId } = await page.evaluate(async () => {
    const [runtime] = await window.vellDesktop.session.listRuntimes()
    const [team] = Object.values(await window.vellDesktop.teamActive.get())
    return { sessionId: runtime!.sessionId!, teamId: team!.teamId }
  })
  const folder = join(dataDir, 'team-chain-requests')
  mkdirSync(folder, { recursive: true })
  const request = { version: 1, id: 'tasks', sessionId, teamId, tasks }
  writeFileSync(join(folder, 'tasks.request.json'), JSON.stringify(request))
}
