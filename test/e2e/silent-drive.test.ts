import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { environmentOf } from '../processes'
import { createProject, openApp } from './app'
import { storeSession } from './session-files'

/** Runs a command that alone sees a drive at that folder, which takes no question. */
const besideSilentDrive = (folder: string) => {
  const options = 'fd=9,rootmode=40000,user_id=0,group_id=0'
  const script = `exec 9<>/dev/fuse && mount -i -t fuse -o ${options} silent "$0" && exec "$@"`
  return ['unshare', '--mount', '--propagation', 'private', 'sh', '-c', script, folder]
}

function canMount(): boolean {
  const folder = mkdtempSync(join(tmpdir(), 'silent-'))
  const [command, ...args] = besideSilentDrive(folder)
  const { status } = spawnSync(command!, [...args, 'true'])
  rmSync(folder, { recursive: true })
  return status === 0
}

test('projects on a drive that never answers hold up nothing else', async (context) => {
  if (!canMount()) context.skip('this machine lets nobody mount a drive')
  const { home, folder } = createProject({ '.gitattributes': '* filter=own' })
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }))
  execFileSync('git', ['init', '--quiet'], { cwd: folder })
  execFileSync('git', ['config', 'filter.own.clean', 'cat'], { cwd: folder })

  const dataDir = join(home, 'data')
  const drive = join(home, 'drive')
  for (const path of [drive, dataDir]) mkdirSync(path)
  const far = ['1', '2', '3', '4', '5'].map((name) => join(drive, name))
  const workspaces = [folder, ...far].map((path) => ({
    ...{ id: basename(path), name: basename(path), path },
    ...{ createdAt: 1, lastActiveAt: 1, color: '#3b82f6' },
  }))
  const put = (name: string, value: unknown) =>
    writeFileSync(join(dataDir, name), JSON.stringify(value))
  put('workspaces.json', { workspaces, activeWorkspaceId: basename(folder) })
  put('trusted-workspaces.json', far)
  for (const { name, path } of workspaces) {
    storeSession(home, { name, cwd: path, messages: [{ role: 'user', text: `work in ${name}` }] })
  }

  const app = await openApp({
    ...{ home, folder: far[0], keepHome: true, settings: { openToHomeOnLaunch: false } },
    through: besideSilentDrive(drive),
  })
  const { page } = app
  const ask = (group: string, method: string, ...args: unknown[]): Promise<string> =>
    page.evaluate(
      ([groupName, name, values]) => {
        type Groups = Record<string, Record<string, CallableFunction>>
        const bridge = window.vellDesktop as never as Groups
        return bridge[groupName]![name]!(...values).then(JSON.stringify, String)
      },
      [group, method, args] as const,
    )
  const note = { title: 'Kept', body: 'text', tags: [], scope: 'global' }

  // The start is given up after ten seconds, which a busy machine may need to get here.
  await page.getByText(/Starting agent|Couldn't start Vell/).waitFor()
  const projects = page.getByRole('navigation', { name: 'Project', exact: true })
  await projects.getByRole('button', { name: basename(folder), exact: true }).click()
  await page.locator('.chat-row').getByText('work in project').waitFor()
  expect(await ask('workflows', 'list')).toContain('[]')
  expect(await ask('git', 'status')).toContain('cat')
  const agent = JSON.parse(await ask('vell', 'start'))
  expect(environmentOf(agent.pid)).not.toHaveProperty('UV_THREADPOOL_SIZE')

  // Each of these starts a program there, or looks.
  await ask('workspace', 'setActive', '1')
  const silent = `does not answer: ${far[0]}`
  expect(await ask('vell', 'start')).toContain(silent)
  expect(await ask('git', 'status')).toContain(silent)
  expect(await ask('terminal', 'start', '1')).toContain(silent)
  expect(await ask('files', 'getTree')).toContain(silent)
  await page.getByRole('button', { name: 'Diagnostics' }).first().click()
  const report = page.getByRole('region', { name: 'Diagnostics' })
  await expect.poll(() => report.getByText('no answer').count()).toBe(far.length)
  expect(await ask('notes', 'create', note)).toContain('Kept')

  const quitAt = performance.now()
  await app.close()
  expect(performance.now() - quitAt).toBeLessThan(10_000)
  expect(app.process.signalCode).toBe('SIGTERM')
  expect(readFileSync(join(dataDir, 'notes.json'), 'utf8')).toContain('Kept')
})
