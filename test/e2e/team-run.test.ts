/*
 * Runs the application through Playwright to check a team of agents from its start to its end:
 * working through a chain of tasks, failing, being stopped, and leaving no process behind. Most
 * tests first save the same squad of two and start it, either through window.vellDesktop or
 * through the menu. Results are then read from several sides: the page, the teamActive calls, the
 * JSON files in the team's folder and the process ids. Where a teammate must hang or fail, a
 * script file is rewritten before that agent starts. Files that a shell loop or a script waits for
 * let a test decide when work goes on.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { AgentScript } from '../../dev/agent/testing'
import { createHome } from '../../dev/launch'
import { readLeaderInbox } from '../../main/teams/folder/mailbox'
import { eventually } from '../eventually'
import { gitSandbox } from '../git'
import { environmentOf, gone } from '../processes'
import { type App, openApp } from './app'
import { giveTasks, saveTeam, startTeam } from './live-team'

const { git, repo } = gitSandbox()
/**
 * The last group has eleven zeros and one digit, so numbers up to 9 give a well-formed id: 2 ends
 * in 000000000002. The squad's id ends in 9 and so stays apart from both roles.
 */
const ROLE_IDS = [1, 2].map((number) => `0b0f6c1e-0000-4000-8000-00000000000${number}`)
const SQUAD_ID = '0b0f6c1e-0000-4000-8000-000000000009'

/** A squad of two, the second of which works in a checkout of its own. */
const saveSquad = (page: Page, models = ['practice/swift', 'practice/swift']) =>
  page.evaluate(
    async ({ ids, squadId, models }) => {
      // This function runs in the page and can't see the constants of this module, which is why
      // the ids and models come in as an argument. The index ties them together: 0 is Scout in the
      // shared folder with models[0], 1 is Smith in a worktree with models[1].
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
          model: models[at]!,
          thinking: null,
          contextMode: 'fresh',
          workspaceMode: at === 0 ? 'shared' : 'worktree',
          ...times,
          ui: { showConfigFile: false },
        } as const
        // Under "as const" the two lists are readonly tuples; the fresh literals put ordinary
        // arrays in their place.
        await teamRoles.save({ role: { ...role, skills: [], tools: [] }, prompt: 'Work.' })
      }
      // Members keep the order of the ids. Tests rely on it when they take members[0] for scout
      // and members[1] for smith.
      const members = ids.map((roleId) => ({ roleId, permission: 'trusted' as const }))
      const squad = { version: 1, id: squadId, name: 'Pair', description: '', style: '' } as const
      await teamSquads.save({
        squad: { ...squad, autoSummarize: true, workspacePath: '', members, ...times },
      })
    },
    { ids: ROLE_IDS, squadId: SQUAD_ID, models },
  )

/**
 * Starts the squad in the first runtime listed, so it suits tests with a single session. A refusal
 * comes back as a result with a code, which the caller has to look at.
 */
const start = (page: Page) =>
  page.evaluate(async (squadId) => {
    const [runtime] = await window.vellDesktop.session.listRuntimes()
    return window.vellDesktop.teamActive.start({ runtimeId: runtime!.runtimeId, squadId })
  }, SQUAD_ID)

/**
 * Takes the first team of those that are active, and gives undefined when there is none. Tests use
 * that to see that a start has failed or a team was stopped.
 */
const teamOf = (page: Page) =>
  page.evaluate(async () => Object.values(await window.vellDesktop.teamActive.get())[0])

test('a team works through its tasks in order, reports, and ends with the application', async () => {
  const folder = repo('project', { 'notes.txt': 'one' })
  const app = await openApp({ folder, settings: { openToHomeOnLaunch: false } })
  const { page, dataDir } = app
  await page.getByText(/Vell running/).waitFor()
  await saveSquad(page)
  // Both calls go out together, and one of them has to be refused. Which one wins is left open:
  // sorting turns "ok, busy" and "busy, ok" into the same list.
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
      { name: 'smith', status: 'running', hasWorktree: true },
    ],
  })

  const composer = page.getByRole('main').getByRole('textbox')
  await composer.fill('Use team_task_chain for this.\n\nTask: write NAME.txt: done')
  await composer.press('Enter')
  // Keeps each pair of states that a poll meets, such as "in_progress,pending". The filter below
  // picks out pairs whose first task is unfinished while the second has left pending, so
  // "in_progress,in_progress" would fail the test. A state that comes and goes between two polls
  // isn't noticed.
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
  // Untracked files are left out, so this shows that no tracked file of the project was changed,
  // not that nothing new lies there.
  expect(git(folder, 'status', '--porcelain', '--untracked-files=no')).toBe('')

  // SIGKILL can't be caught, so the teammate has no chance to report its own end and the
  // application must notice it.
  process.kill(team!.members[0]!.pid!, 'SIGKILL')
  await eventually(async () => expect((await teamOf(page))?.members[0]?.status).toBe('stopped'))
  const rosters = join(dataDir, 'team-active')
  // Listing and parsing are inside the retry because the roster may be rewritten at the same
  // moment. The dead teammate is dropped from it, while config.json below keeps scout and marks it
  // offline.
  await eventually(() => {
    const [name] = readdirSync(rosters)
    const { members } = JSON.parse(readFileSync(join(rosters, name!), 'utf8'))
    expect(members).toEqual([{ name: 'smith', roleName: 'Smith' }])
  })
  const config = JSON.parse(readFileSync(join(team!.teamDir, 'config.json'), 'utf8'))
  expect(
    config.members.map(({ name, status }: Record<string, string>) => `${name} ${status}`),
  ).toEqual(['team-lead online', 'scout offline', 'smith online'])

  // Woken again it goes on with the tasks that it had.
  const { runtimeId } = team!
  // The task file is changed between stop and start, when no teammate is there to write it too.
  // Marked in_progress, task 2 looks like work that was broken off, and the new start has to bring
  // it to completed.
  await page.evaluate((id) => window.vellDesktop.teamActive.stop(id), runtimeId)
  const lastTask = join(team!.teamDir, 'tasks', team!.teamId, '2.json')
  const left = { ...JSON.parse(readFileSync(lastTask, 'utf8')), status: 'in_progress' }
  writeFileSync(lastTask, JSON.stringify(left))
  await start(page)
  const statuses = async () => (await teamOf(page))?.chain?.tasks.map(({ status }) => status)
  // Checked without a retry: once the start has been answered, the chain must already hold both
  // tasks.
  expect(await statuses()).toHaveLength(2)
  await eventually(async () => expect(await statuses()).toEqual(['completed', 'completed']))
  const tasks = await page.evaluate(
    (id) => window.vellDesktop.teamActive.getSessionTasks(id),
    runtimeId,
  )
  expect(tasks).toMatchObject({ running: true, chain: { tasks: [{ id: '1' }, { id: '2' }] } })

  // Another team shows what its own teammates go on with, and what they take up that nobody had.
  const file = (id: string, change: object) => {
    // Lays the change over what is on disk, so fields that aren't named, such as the subject, stay
    // as they were.
    const path = join(team!.teamDir, 'tasks', team!.teamId, `${id}.json`)
    writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, 'utf8')), ...change }))
  }
  const shownTasks = async () => (await teamOf(page))?.chain?.tasks.map(({ id }) => id)
  await page.evaluate((id) => window.vellDesktop.teamActive.stop(id), runtimeId)
  // A gate for task 1: its command loops until this file exists, which keeps scout busy for as
  // long as the test needs.
  const halfway = join(folder, 'halfway')
  const description = `run until [ -e ${halfway} ]; do sleep 0.1; done`
  file('1', { status: 'in_progress', description })
  file('2', { status: 'in_progress' })
  const solo = await saveTeam(page, 'Solo', ['Scout'])
  await startTeam(page, solo)
  // Both tasks are in progress on disk, but task 2 has an owner outside this team of one, so task
  // 1 shows alone.
  expect(await shownTasks()).toEqual(['1'])
  // Without an owner and pending again, task 2 is free to be taken. It is changed before the gate
  // opens, so scout finds it on finishing task 1.
  file('2', { status: 'pending', owner: '' })
  writeFileSync(halfway, '')
  await eventually(async () => {
    expect(await shownTasks()).toEqual(['1', '2'])
    expect(await statuses()).toEqual(['completed', 'completed'])
  })

  // What is left of an older chain shows too, and stays when more is given meanwhile.
  const give = () => giveTasks(app, [{ subject: 'More', description: 'help', assignee: 'scout' }])
  // Tasks 1 and 2 are completed by now, so the new task 3 makes up the whole chain that is shown.
  await give()
  await eventually(async () => {
    expect(await shownTasks()).toEqual(['3'])
    expect(await statuses()).toEqual(['completed'])
  })
  await page.evaluate((id) => window.vellDesktop.teamActive.stop(id), runtimeId)
  // Closes the gate again before task 1 goes back to pending; with the file still there its
  // command would end at once.
  rmSync(halfway)
  file('1', { status: 'pending' })
  await startTeam(page, solo)
  expect(await shownTasks()).toEqual(['1', '2'])
  // Task 1 has to be in hand before more is given. Afterwards the finished task 2 gives way to the
  // new task 4, while task 1 stays because it is still open: first 1 and 2, then 1 and 4.
  await eventually(async () => expect((await teamOf(page))?.members[0]?.isWorking).toBe(true))
  await give()
  await eventually(async () => expect(await shownTasks()).toEqual(['1', '4']))
  writeFileSync(halfway, '')
  await eventually(async () => expect(await statuses()).toEqual(['completed', 'completed']))
})

/**
 * Teammates are told from the application's other processes by a variable in their environment,
 * not by their command line.
 */
const isTeammate = (pid: number) => environmentOf(pid).VELL_TEAMS_WORKER === '1'
const teammates = ({ processes }: App) => processes().filter(isTeammate)

/**
 * The main area can hold more than one text box; the composer is the last. The locator is resolved
 * anew for each action, so it also holds after the view was redrawn.
 */
const composerOf = (page: Page) => page.getByRole('main').getByRole('textbox').last()
async function say(page: Page, text: string) {
  await composerOf(page).fill(text)
  await composerOf(page).press('Enter')
}

/**
 * Works while no team is chosen, since the button is looked up by the label it has then. It
 * returns right after the click, so callers wait for the outcome they expect.
 */
async function wake(page: Page) {
  await page.getByRole('button', { name: /No team|Choose a team/ }).click()
  await page.getByRole('menuitemradio', { name: 'Pair' }).click()
}

/** Agents that start from now on follow it. */
function scripted() {
  // The agents get the path of the file through their environment, and each follow replaces the
  // whole script. An empty one is written at once, so that the file exists before the first agent
  // starts.
  const file = join(createHome(), 'script.json')
  const follow = (script: AgentScript) => writeFileSync(file, JSON.stringify(script))
  follow({})
  return { env: { VELL_AGENT_SCRIPT: file }, follow }
}

/** Notes in each frame how often a text stands in the log, and whether it was lost again. */
const watchLog = (page: Page, text: string) =>
  page.evaluate((wanted) => {
    const seen = { most: 0, losses: 0 }
    // The same object is put on the window and changed in place, so a later evaluate can read the
    // counts gathered so far.
    Object.assign(window, { seen })
    let before = 0
    const look = () => {
      const log = document.querySelector('.transcript-body')?.textContent ?? ''
      // Splitting gives one piece more than there are matches: a text that stands there once
      // leaves two pieces, so the count is 1. A count that falls from 1 to 0 is a loss, and a most
      // of 2 means it was drawn twice. A log that is closed counts as empty.
      const count = log.split(wanted).length - 1
      if (count < before) seen.losses++
      seen.most = Math.max(seen.most, count)
      before = count
      requestAnimationFrame(look)
    }
    look()
  }, text)

/** More comes between the log's own scroll and the event of it. Answers what is left below. */
const growTwice = (body: Locator) =>
  body.evaluate(async (box) => {
    const frame = () => new Promise(requestAnimationFrame)
    const content = box.firstElementChild as HTMLElement
    // Measures after a frame, so that earlier layout has settled. Both heights start from this one
    // measure: 100 pixels more first, then 300 in all, with a timer between them so that the
    // second growth comes before the next look at the first has to be over.
    await frame()
    const height = content.offsetHeight
    content.style.minHeight = `${height + 100}px`
    await new Promise((resolve) => setTimeout(resolve))
    content.style.minHeight = `${height + 300}px`
    for (let frames = 0; frames < 3; frames++) await frame()
    // The distance to the bottom: with a scrollHeight of 1300, a scrollTop of 800 and a
    // clientHeight of 500 it is 0, so the log has followed its end.
    return box.scrollHeight - box.scrollTop - box.clientHeight
  })

const leaderOf = (page: Page) =>
  page.evaluate(async () => (await window.vellDesktop.session.listRuntimes())[0]!)

/** What happens while nothing happens; longer than any of its polls takes to come round. */
const changesIn = (page: Page, time: number) =>
  page.evaluate(async (limit) => {
    const seen = { pushes: 0, drawings: 0 }
    const end = window.vellDesktop.teamActive.onChanged(() => seen.pushes++)
    // What turns while something runs goes on turning.
    const isTurn = ({ target }: MutationRecord) =>
      (target as Element).matches?.('.spinning, .pulsing')
    // Counts batches, not single changes. A batch is passed over if each change in it is on a
    // turning element; a change of text has a text node as its target, which has no matches, and
    // so it counts.
    const observer = new MutationObserver((changes) => {
      if (!changes.every(isTurn)) seen.drawings++
    })
    const whole = { subtree: true, childList: true, characterData: true, attributes: true }
    // Watches the elements that are there at the time of the call, so the chain and the log must
    // be open before.
    for (const shown of document.querySelectorAll('.task-chain, .transcript')) {
      observer.observe(shown, whole)
    }
    await new Promise((resolve) => setTimeout(resolve, limit))
    observer.disconnect()
    end()
    return seen
  }, time)

test('a team is woken, given work and read along with, also after a restart', async () => {
  const folder = repo('watched', { 'notes.txt': 'one' })
  const home = createHome()
  // Two gates: "opened" lets the first task end once its log is in view, "leave" makes a teammate
  // fail near the end.
  const [leave, opened] = [join(home, 'leave'), join(home, 'opened')]
  const { env, follow } = scripted()
  const settings = { openToHomeOnLaunch: false }
  // The home has to outlast the first close, because the second application opened in this test
  // starts from it.
  const app = await openApp({ folder, home, env, settings, keepHome: true })
  const { page } = app
  await page.getByText(/Vell running/).waitFor()
  await saveSquad(page, ['practice/steady', 'practice/swift'])
  // The ordinary step lets the wake succeed; the wait and the exit with 1 come after it. The
  // teammate then stays until the file "leave" is written.
  follow({ on: { get_state: [{ ordinary: true }, { wait: { file: leave } }, { exit: 1 }] } })
  await wake(page)
  await page.getByText('Waking team “Pair”…').waitFor()
  // Opened again while the team starts, the menu stays.
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Pair' }).click()
  await page.getByText('Team “Pair” is in this session').waitFor()
  await page.getByRole('menuitemradio', { name: 'Pair', disabled: false }).waitFor()
  await page.keyboard.press('Escape')
  // Emptied before the restart, so that the leader's new agent doesn't follow the script that was
  // meant for the teammates.
  follow({})
  // A runtime that is still running its old session would pass for restarted, so the session id
  // from before is kept for comparison.
  const before = await leaderOf(page)
  await page.evaluate(() => window.vellDesktop.vell.restart())
  await eventually(async () => {
    const { status, sessionId } = await leaderOf(page)
    expect(status === 'running' && sessionId !== before.sessionId).toBe(true)
    // From there its agent learns whom it leads.
    expect(readdirSync(join(app.dataDir, 'team-active'))).toContain(`${sessionId}.json`)
  })

  // Each line becomes a task. The first holds the chain until the log is open and watched; the
  // second edits a file in smith's worktree, so the project's own notes.txt still says "one"
  // afterwards.
  await say(page, `run until [ -e ${opened} ]; do sleep 0.1; done\nedit notes.txt: one => two`)
  const chain = page.getByRole('region', { name: 'Task chain' })
  await chain.getByText('Pending').last().waitFor()
  await chain.getByRole('button', { name: 'Open Scout' }).click()
  await watchLog(page, 'I begin with run')
  const log = page.getByRole('region', { name: 'Session log' })
  await log.locator('.chat-live').waitFor()
  writeFileSync(opened, '')
  await chain.getByText('2/2 done').waitFor()
  await page.getByText('The team reports:').waitFor()
  const { teamDir } = (await teamOf(page))!
  expect(readFileSync(join(folder, 'notes.txt'), 'utf8')).toBe('one')
  expect(readFileSync(join(teamDir, 'worktrees/smith/notes.txt'), 'utf8')).toBe('two')

  // One of them alone; what it says now stays in the log that is open.
  await composerOf(page).pressSequentially('@sc')
  await composerOf(page).press('Enter')
  await composerOf(page).pressSequentially('markdown')
  await composerOf(page).press('Enter')
  await log.getByText('I begin with markdown').waitFor()
  await chain.getByText('1/1 done').waitFor()
  await log.getByTitle('markdown').waitFor()
  // Less than 2 rather than 0, since scrollTop can be a fraction while the two heights are
  // rounded.
  expect(await growTwice(log.locator('.transcript-body'))).toBeLessThan(2)
  await eventually(async () => {
    expect(await page.getByText('The team reports:').count()).toBe(2)
  })
  // The text was watched from the live message through to the settled log. A most of 1 also proves
  // that it was seen at all; without any match it would be 0.
  expect(await page.evaluate(() => (window as never as { seen: object }).seen)).toEqual({
    most: 1,
    losses: 0,
  })

  expect(await changesIn(page, 2500)).toEqual({ pushes: 0, drawings: 0 })

  process.kill((await teamOf(page))!.members[1]!.pid!, 'SIGKILL')
  await page.getByTitle('stopped').first().waitFor()
  await say(page, 'list')
  await page.getByText('Teammate smith is not running').last().waitFor()
  writeFileSync(leave, '')
  await page.getByTitle('failed').first().waitFor()
  await eventually(() => expect(readdirSync(join(app.dataDir, 'team-active'))).toEqual([]))
  await app.close()

  follow({})
  const again = await openApp({ folder, home, env, settings })
  const reports = again.page.getByText('The team reports:')
  // Exactly the two reports from before must come back, neither lost nor told again.
  await eventually(async () => expect(await reports.count()).toBe(2))
  await again.page.getByRole('button', { name: 'Team tasks' }).click()
  await again.page.getByText('not running · last run').waitFor()
  await again.page.getByRole('button', { name: 'Open Scout' }).click()
  await again.page
    .getByRole('region', { name: 'Session log' })
    .getByText('I begin with markdown')
    .waitFor()

  // Woken again it still has its tasks, and new sessions in which nothing was said yet.
  await wake(again.page)
  await again.page.getByText('Team “Pair” is in this session').waitFor()
  await again.page.getByText('No messages yet.').waitFor()
  expect(await again.page.getByText('Could not refresh').count()).toBe(0)
  await again.page.getByText('not running · last run').waitFor({ state: 'detached' })
  await again.page.getByText('1/1 done').waitFor()
}, 180_000)

test('a team in trouble says so, and can be stopped', async () => {
  const folder = repo('troubled', { 'notes.txt': 'one' })
  const { env, follow } = scripted()
  const { page } = await openApp({ folder, env, settings: { openToHomeOnLaunch: false } })
  await page.getByText(/Vell running/).waitFor()
  await saveSquad(page)
  const leave = join(createHome(), 'leave')
  // With no ordinary step first, the agent hangs while the team is still starting, and the exit
  // makes the whole start fail once "leave" is written.
  follow({ on: { get_state: [{ wait: { file: leave } }, { exit: 1 }] } })
  await wake(page)
  await page.getByText('Waking team “Pair”…').waitFor()
  // Who looks elsewhere meanwhile learns of it on coming back.
  await page.getByRole('button', { name: 'Notes', exact: true }).click()
  writeFileSync(leave, '')
  await eventually(async () => expect(await teamOf(page)).toBeUndefined())
  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  // A session that is shown again gives its message box the focus.
  await page.getByRole('main').getByRole('textbox').last().click()
  const failure = page.locator('.notice', { hasText: 'Could not start the team: scout' })
  await failure.waitFor()
  await page.getByRole('button', { name: 'Close', exact: true }).click()
  await failure.waitFor({ state: 'detached' })

  // A failed task leaves its chain open: the leader is asked only once that is stuck.
  follow({})
  await start(page)
  await say(page, 'fail\nlist')
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('fail list').waitFor()
  // The wait is longer than usual because the leader is told with a delay: by then the report in
  // its inbox must be at least 15 seconds old, as checked below.
  await page
    .getByText(/Task #1 failed/)
    .last()
    .waitFor({ timeout: 60_000 })
  const { teamDir, members } = (await teamOf(page))!
  const [report] = await readLeaderInbox(teamDir)
  expect(Date.now() - Date.parse(report!.timestamp)).toBeGreaterThanOrEqual(15_000)

  // A second chain waits while a teammate still works on the first.
  const chain = page.getByRole('region', { name: 'Task chain' })
  const log = page.getByRole('region', { name: 'Session log' })
  // 600 seconds is more than this test's limit of 120, so the task can't end by itself and the
  // next chain has to wait.
  await say(page, 'run sleep 600')
  await chain.getByRole('button', { name: /In progress/ }).click()
  await log.getByText('In progress').waitFor()
  await log.getByText('Error: This failure was asked for').waitFor()
  await say(page, 'list')
  await chain.getByText('#5').waitFor()
  await page.getByText('The team works on it').nth(2).waitFor()
  // With the leader at rest, the question on closing the tab can be put down to the working
  // teammates.
  await eventually(async () => expect((await leaderOf(page)).activity).not.toBe('working'))
  await page.getByRole('button', { name: 'Close session tab' }).click()
  await page.getByRole('button', { name: 'Keep working' }).click()

  // The leader's agent now ends as soon as it starts. The restart may reject, which is ignored
  // here; what matters is that the team can still be stopped from the menu.
  follow({ start: [{ exit: 1 }] })
  await page.evaluate(() => window.vellDesktop.vell.restart().catch(() => {}))
  await page.getByText(/Vell error/).waitFor()
  await page.getByRole('button', { name: 'Pair' }).click()
  await page.getByRole('menuitemradio', { name: 'No team' }).click()
  // These pids were read while the team was active, as teamOf has nothing to give once it is
  // stopped.
  for (const { pid } of members) await gone(pid!)
  await log.getByText('Stopped', { exact: true }).first().waitFor()
  expect(await log.locator('.spinning').count()).toBe(0)
  // What nobody had begun waits for the next team.
  await page.getByRole('button', { name: 'Team tasks' }).click()
  await chain.getByText('Pending').nth(1).waitFor()
}, 120_000)

test('a task whose teammate has ended is stopped, and the leader is asked about it', async () => {
  const folder = repo('halted', { 'notes.txt': 'one' })
  const { page } = await openApp({ folder, settings: { openToHomeOnLaunch: false } })
  await page.getByText(/Vell running/).waitFor()
  await saveSquad(page)
  await start(page)
  // Ends with its agent, which may be gone before the application has noticed the command.
  await say(page, 'run while kill -0 $PPID; do sleep 1; done')
  const chain = page.getByRole('region', { name: 'Task chain' })
  await chain.getByRole('button', { name: /In progress/ }).waitFor()
  // Read before either is killed, so that scout's pid is at hand whatever the list says after
  // smith's end.
  const [scout, smith] = (await teamOf(page))!.members
  // One that still waited for its turn is missed just as much.
  process.kill(smith!.pid!, 'SIGKILL')
  const stopped = chain.getByRole('button', { name: /Stopped/ })
  await stopped.waitFor()
  process.kill(scout!.pid!, 'SIGKILL')
  await stopped.nth(1).waitFor()
  expect(await chain.locator('.spinning').count()).toBe(0)
  await page.getByText('The team reports:').waitFor()
  // The s flag lets the dot cross line breaks, since the two teammates stand on separate lines of
  // the report.
  const told = page.getByText(/- scout: #1 run while kill.*- smith: #2 /s)
  expect(await told.count()).toBeGreaterThan(0)
  expect(await page.getByText('finished their current work').count()).toBe(0)
})

test('who was to have a worktree works in the project only where the user can see it', async () => {
  const folder = repo('shared', { '.gitattributes': '*.txt filter=own', 'notes.txt': 'one' })
  // A smudge filter is a command that git runs on checkout, so making a worktree would run
  // something from the project's configuration. The wake stops there and asks for trust, before
  // any teammate has started.
  git(folder, 'config', 'filter.own.smudge', 'cat')
  const app = await openApp({ folder, settings: { openToHomeOnLaunch: false } })
  const { page } = app
  await page.getByText(/Vell running/).waitFor()
  await saveSquad(page)
  await wake(page)
  await page.locator('.notice', { hasText: 'Trust the workspace' }).waitFor()
  expect(teammates(app)).toEqual([])
  await page.getByRole('menu').waitFor({ state: 'detached' })

  git(folder, 'config', '--unset', 'filter.own.smudge')
  // Git runs this hook after it has checked out a new worktree, and the status 2 makes that fail.
  // Git ignores hooks that aren't executable, hence the mode.
  writeFileSync(join(folder, '.git/hooks/post-checkout'), '#!/bin/sh\nexit 2\n', { mode: 0o755 })
  await page.evaluate(async () => {
    const { teamRoles } = window.vellDesktop
    // Scout gets a worktree too, so the note has to name both teammates.
    for (const { role, prompt } of (await teamRoles.list()).roles) {
      await teamRoles.save({ role: { ...role, workspaceMode: 'worktree' }, prompt })
    }
  })
  await wake(page)
  await page.getByText('Team “Pair” is in this session').waitFor()
  const note = `No worktree could be made. Working in ${folder} itself: scout, smith.`
  await page.getByText(note).waitFor()
  await page.getByRole('button', { name: 'Team', exact: true }).click()
  await page.getByRole('region', { name: 'Team settings' }).getByText(note).waitFor()
})

test('no teammate outlives a stop, its tab or the application, even while it starts', async () => {
  const folder = join(createHome(), 'project')
  mkdirSync(folder)
  const { env, follow } = scripted()
  const app = await openApp({ folder, env, settings: { openToHomeOnLaunch: false } })
  const { page } = app
  await page.getByText(/Vell running/).waitFor()
  await saveSquad(page)
  const wakeForever = async () => {
    // A probe that is never answered keeps the team in the middle of its start, which is when each
    // case below ends it.
    follow({ on: { probe: [{ wait: 'forever' }] } })
    await wake(page)
    await page.getByText('Waking team “Pair”…').waitFor()
    // The retry hands back the pid as soon as a teammate's process exists. Each case waits until
    // its own is gone, so the next wake can't pick up an old one.
    return eventually(() => {
      const [pid] = teammates(app)
      expect(pid).toBeDefined()
      return pid!
    })
  }

  // The open question keeps the leader generating, so there is a stop button to press while the
  // team wakes.
  await say(page, 'ask Which: A, B')
  const stop = page.getByRole('button', { name: 'Stop generating' })
  await stop.waitFor()
  const stopped = await wakeForever()
  await say(page, 'not yet')
  // Enter doesn't send while the team is waking, and what was typed stays in the composer.
  expect(await composerOf(page).inputValue()).toBe('not yet')
  await stop.click()
  await gone(stopped)
  await page.getByRole('button', { name: 'No team' }).waitFor()

  const calledOff = await wakeForever()
  // The menu is still open from the wake, so the entry can be clicked directly.
  await page.getByRole('menuitemradio', { name: 'No team' }).click()
  await gone(calledOff)
  await page.getByRole('menu').waitFor({ state: 'detached' })
  expect(await teamOf(page)).toBeUndefined()
  expect(await page.getByRole('button', { name: 'No team' }).locator('.spinning').count()).toBe(0)

  const closed = await wakeForever()
  await page.evaluate(async () => {
    const runtimes = await window.vellDesktop.session.listRuntimes()
    await window.vellDesktop.session.closeRuntime(runtimes.find(({ active }) => active)!.runtimeId)
  })
  await gone(closed)
  expect(teammates(app)).toEqual([])

  follow({})
  await page.getByRole('button', { name: 'New session' }).first().click()
  // The status bar may still show the agent of the closed tab, so wait for the new one's pid.
  await eventually(async () => {
    const runtimes = await page.evaluate(() => window.vellDesktop.session.listRuntimes())
    const shown = runtimes.find(({ active }) => active)
    expect(shown).toMatchObject({ status: 'running', sessionId: expect.any(String) })
    expect(await page.getByText(`Vell running (PID: ${shown?.pid})`).count()).toBe(1)
  })
  const left = await wakeForever()
  await app.close()
  await gone(left)
}, 120_000)
