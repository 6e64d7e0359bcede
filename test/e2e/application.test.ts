/*
 * Tests the application from outside: repeated launches, quits, kills, the limits on pages and
 * previews, and the end of its processes. Most tests start it with openApp, which closes it after
 * the test and waits for its processes to be gone, and they talk to the main process through
 * window.vellDesktop in the page. Launches that should end without a window go through start,
 * which gives a plain child process to judge by its exit code and error output. Tests with several
 * launches hand the same home or environment on, since launches have to share a data directory to
 * meet.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { expect, inject, onTestFinished, test } from 'vitest'
import { type AgentScript, scriptEnv } from '../../dev/agent/testing'
import { createHome } from '../../dev/launch'
import { IPC_CHANNELS } from '../../shared/bridge/channels'
import { eventually } from '../eventually'
import { environmentOf } from '../processes'
import { type App, createProject, openApp } from './app'
import { answersOf } from './main-bridge'

/**
 * Reads what is on disk, not what the application holds in memory. A missing or half-written file
 * makes it throw.
 */
const readSettings = ({ dataDir }: App) =>
  JSON.parse(readFileSync(join(dataDir, 'settings.json'), 'utf8'))

/** A launch that is not expected to show a window. */
function start(env: NodeJS.ProcessEnv) {
  const appDir = inject('appDir')
  const entry = join(appDir, 'dist/node_modules/electron/run.js')
  // env replaces the environment of this process and isn't added to it, so it has to hold all that
  // the launch needs.
  return spawn(process.execPath, [entry, appDir], { env, stdio: ['ignore', 'ignore', 'pipe'] })
}

test('a second launch brings the first window forward and ends', async () => {
  const app = await openApp()
  const devtools = await app.page.context().newCDPSession(app.page)
  const readWindow = () => devtools.send('Browser.getWindowForTarget')
  const { windowId } = await readWindow()
  await devtools.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
  // Makes sure the window really was minimized; otherwise the normal state at the end would prove
  // nothing.
  expect((await readWindow()).bounds.windowState).toBe('minimized')

  // The environment of the running application leads the second launch to the same data directory.
  const second = start(environmentOf(app.process.pid!))
  const [code] = await once(second, 'exit')
  expect(code).toBe(0)
  await eventually(async () => expect((await readWindow()).bounds.windowState).toBe('normal'))
})

test('a launch while the first still starts ends, and the window comes', async () => {
  const home = createHome()
  const dataDir = join(home, 'data')
  mkdirSync(dataDir)
  // The first launch waits for its settings until somebody writes into the pipe.
  const settings = join(dataDir, 'settings.json')
  // Reading a named pipe blocks until there is a writer, which holds the first launch in the
  // middle of its start.
  execFileSync('mkfifo', [settings])
  const launching = openApp({ home })
  // Opening for writing waits for a reader in turn, so from here on the first launch is known to
  // be reading its settings.
  const pipe = await open(settings, 'w')
  const env = { ...process.env, HOME: home, VELL_DESKTOP_USER_DATA_DIR: dataDir }
  const [code] = await once(start(env), 'exit')
  expect(code).toBe(0)

  const content = JSON.stringify({ language: 'en' })
  // A regular file takes the place of the pipe before the first launch goes on. That launch still
  // reads from the pipe it has open, while a later read of the path gets the file and can't block.
  writeFileSync(`${settings}.new`, content)
  renameSync(`${settings}.new`, settings)
  await pipe.writeFile(content)
  // The reader sees the end of the settings only when the pipe closes.
  await pipe.close()
  const { page } = await launching
  expect(await page.evaluate(() => document.visibilityState)).toBe('visible')
})

test('a launch during a quit waits for its end and opens', async () => {
  // An agent that won't end and never finishes its prompt draws out the quit, so that the next
  // launch falls into it.
  const script = scriptEnv({ stubborn: true, on: { prompt: [{ run: [{ wait: 'forever' }] }] } })
  const first = await openApp({ env: script, folder: createHome(), keepHome: true })
  const { home, dataDir } = first
  await first.page.evaluate(() => window.vellDesktop.vell.start())
  first.process.kill()
  // The file shows that the quit has begun. A launch before that would meet an application that is
  // still open.
  await eventually(() => expect(existsSync(join(dataDir, 'quitting.pid'))).toBe(true))
  // Taken before the next launch, because by the time that one has opened the first is gone.
  const isStillRunning = first.process.exitCode === null
  const next = await openApp({ home })
  expect(isStillRunning).toBe(true)
  expect(await next.page.evaluate(() => document.visibilityState)).toBe('visible')
})

test('a start that fails says why and ends', async () => {
  const home = createHome()
  const dataDir = join(home, 'data')
  // With a file in its place the data directory can't be created, which gives the EEXIST expected
  // below.
  writeFileSync(dataDir, 'a file where the folder should be')
  const env = { PATH: process.env.PATH, HOME: home, XDG_CONFIG_HOME: home }
  const child = start({ ...env, VELL_DESKTOP_USER_DATA_DIR: dataDir })
  // Reads the error output while waiting for the exit, so that none of it is missed.
  const [[code], output] = await Promise.all([once(child, 'exit'), text(child.stderr)])
  expect(code).toBe(1)
  expect(output).toContain('EEXIST')
})

test('settings and workspaces survive a kill at any moment', async () => {
  const app = await openApp({ keepHome: true })
  // Keeps saving until the process is gone under it.
  const saved = app.page.evaluate(async () => {
    const { settings, workspace } = window.vellDesktop
    await settings.save({ theme: 'nord' })
    const { id } = await workspace.create('first', '/first')
    await workspace.create('second', '/second')
    for (let fontSize = 17; ; fontSize++) {
      // Not awaited, so that saves overlap and the kill can land in the middle of one.
      void settings.save({ fontSize })
      void workspace.rename(id, `first ${fontSize}`)
    }
  })
  // The loop never returns, so this promise can only fail once the process is gone. That failure
  // is expected and mustn't count as unhandled.
  saved.catch(() => {})
  // The sizes start at 17, so 21, the fifth, is the first to pass: by then several saves have
  // reached the disk.
  await eventually(() => expect(readSettings(app).fontSize).toBeGreaterThan(20))
  app.process.kill('SIGKILL')
  // Waits for the remaining processes to go before the files are read and the home is used again.
  await app.close()
  expect(readSettings(app).theme).toBe('nord')

  const again = await openApp({ home: app.home })
  const settings = await again.page.evaluate(() => window.vellDesktop.settings.getAll())
  expect(settings.theme).toBe('nord')
  expect(settings.fontSize).toBeGreaterThan(20)
  const workspaces = await again.page.evaluate(() => window.vellDesktop.workspace.list())
  expect(workspaces.map(({ path }) => path)).toEqual(expect.arrayContaining(['/first', '/second']))
  // The number shows that a rename survived too; the name given at creation has none.
  expect(workspaces.find(({ path }) => path === '/first')?.name).toMatch(/^first \d+$/)
})

test('the page has no Node and runs no foreign script; another origin gets no answer', async () => {
  const { page } = await openApp()
  const refused = page.evaluate(
    () =>
      new Promise((resolve) => {
        const directives: string[] = []
        document.addEventListener('securitypolicyviolation', ({ effectiveDirective }) => {
          // push returns the new length, so this resolves at the second violation. Sorting makes
          // the order in which the two arrive irrelevant.
          if (directives.push(effectiveDirective) === 2) resolve(directives.sort())
        })
        const script = document.createElement('script')
        script.textContent = "document.title = 'stolen'"
        document.body.append(script)
        // The policy has to stop this request before any connection, and its rejection is of no
        // interest here.
        fetch('http://127.0.0.1:9/').catch(() => {})
      }),
  )
  expect(await refused).toEqual(['connect-src', 'script-src-elem'])
  expect(await page.title()).toBe('Vell-Corvane')
  expect(
    await page.evaluate(() => ['require', 'process'].filter((name) => name in window)),
  ).toEqual([])
  expect(await page.evaluate(() => window.vellDesktop.system.getVersion())).toBe('0.1.0')
  const permissions = ['microphone', 'clipboard-read', 'camera', 'geolocation'] as PermissionName[]
  const states = await page.evaluate(
    (names) =>
      Promise.all(names.map(async (name) => (await navigator.permissions.query({ name })).state)),
    permissions,
  )
  // The states come in the order of the names: microphone and reading the clipboard are granted,
  // camera and location denied.
  expect(states).toEqual(['granted', 'granted', 'denied', 'denied'])
  await page.goto('data:text/html,stranger')
  // The bridge is still there on the foreign page, so it is the main process that has to turn the
  // call down.
  const answer = page.evaluate(() => window.vellDesktop.system.getVersion())
  await expect(answer).rejects.toThrow('Unauthorized IPC sender')
})

test('every request of the contract has a handler, which checks who asks', async () => {
  const app = await openApp()
  await app.page.goto('data:text/html,stranger')
  // The cast allows calls by channel name and without arguments, so a handler has to check the
  // sender before it looks at what was sent.
  const ask = answersOf(app) as unknown as Record<string, () => Promise<unknown>>
  const requests = Object.values(IPC_CHANNELS).filter(
    (channel) => !channel.startsWith('event:') && channel !== IPC_CHANNELS.UI_EDITOR_DIRTY_SET,
  )
  for (const channel of requests) {
    // A channel without a handler would fail with a different message, so this text proves both
    // the handler and its check.
    await expect(ask[channel]!(), channel).rejects.toThrow('Unauthorized IPC sender')
  }
})

test('the language setting changes the page and what the main process says', async () => {
  const { page } = await openApp({ env: { VELL_DESKTOP_PSEUDO_LANGUAGE: '1' } })
  const language = () => page.locator('html').getAttribute('lang')
  await page.getByText('Open a workspace or pick up where you left off.').waitFor()
  expect(await language()).toBe('en')
  await page.evaluate(() => window.vellDesktop.settings.save({ language: 'en-XA' }))
  // Asked before the reload: the messages of the main process follow the setting at once.
  await expect(
    page.evaluate(() => window.vellDesktop.system.openExternal('file:///etc/passwd')),
  ).rejects.toThrow('[Öñļý ĥţţþ(š) ÛŔĻš áŕé áļļöŵéð')
  await page.reload()
  await page.getByText('[Öþéñ á ŵöŕķšþáçé öŕ þîçķ ûþ').waitFor()
  expect(await language()).toBe('en-XA')
})

test('a reload, a close and a quit with an unsaved edit ask first', async () => {
  const app = await openApp()
  // No editor is open; this report alone makes the application treat draft.md as unsaved.
  await app.page.evaluate(() => window.vellDesktop.ui.setEditorDirty(true, 'draft.md'))
  // Without a listener Playwright would answer for the application.
  app.page.on('dialog', () => {})
  // A reload would drop this attribute, so finding it at the end proves that the page was kept
  // throughout.
  await app.page.evaluate(() => document.body.setAttribute('data-kept', ''))
  await app.page.keyboard.press('ControlOrMeta+r')
  await app.answer('Keep editing')
  // One that leads nowhere takes no edit along.
  const refused = app.page.waitForEvent('requestfailed')
  await app.page.evaluate(() => location.assign('https://example.org/'))
  await refused
  // Without runBeforeUnload the page would close with no question asked.
  await app.page.close({ runBeforeUnload: true })
  await app.page.getByText('Discard unsaved changes to draft.md?').waitFor()
  await app.answer('Keep editing')
  expect(await app.page.locator('body[data-kept]').count()).toBe(1)

  const ended = once(app.process, 'exit')
  app.process.kill('SIGTERM')
  await app.answer('Discard changes')
  // Code 0 and no signal: the application ended by itself and wasn't killed by the SIGTERM.
  expect(await ended).toEqual([0, null])
})

test('each Ctrl+C asks about an unsaved edit, until the page hangs', async () => {
  const app = await openApp()
  await app.page.evaluate(() => window.vellDesktop.ui.setEditorDirty(true, 'draft.md'))
  // Repeated, since an answer must leave the next signal able to ask again.
  for (let time = 0; time < 3; time++) {
    app.process.kill('SIGINT')
    await app.answer('Keep editing')
  }
  // The endless loop keeps the page from showing or answering a question. The call fails when the
  // application ends, hence the empty catch.
  app.page
    .evaluate(() => {
      for (;;);
    })
    .catch(() => {})
  const ended = once(app.process, 'exit')
  await expect
    .poll(
      () => {
        // Sends another signal at each poll, a second apart, until the application gives up on the
        // page and exits.
        app.process.kill('SIGINT')
        return app.process.exitCode
      },
      { interval: 1000 },
    )
    .toBe(0)
  expect(await ended).toEqual([0, null])
})

test('a preview is alone with its file until its workspace is trusted', async () => {
  const requests: string[] = []
  // Counted apart from the requests, since a preconnect opens a connection without sending one.
  let connections = 0
  const server = createServer((request, response) => {
    requests.push(request.url ?? '')
    response.end()
  })
    .on('connection', () => connections++)
    .listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const home = createHome()
  const folder = join(home, 'site')
  mkdirSync(folder)
  const file = join(folder, 'index.html')
  const script = `document.querySelector('h1').textContent = 'Scripted'`
  const early = `<link rel="preconnect" href="${address}">`
  // The page tries three things: an early connection, an image from the server and a script that
  // changes the heading. Plain stays only if the script doesn't run.
  writeFileSync(file, `${early}<h1>Plain</h1><img src="${address}/seen"><script>${script}</script>`)

  const { page } = await openApp({ home, folder })
  const show = async (heading: string, shown = file) => {
    await page.evaluate((src) => {
      // A new webview each time, so that the file loads afresh under the trust that holds now.
      document.querySelector('webview')?.remove()
      const view = document.createElement('webview')
      view.setAttribute('partition', 'preview')
      view.setAttribute('src', src)
      document.body.append(view)
    }, pathToFileURL(shown).href)
    await page.frameLocator('webview iframe').getByText(heading).waitFor()
  }
  await show('Plain')
  // By now the browser would have connected.
  await sleep(300)
  expect([requests, connections]).toEqual([[], 0])
  await page.evaluate(() => window.vellDesktop.permissionRules.setWorkspaceTrust(true))
  await show('Scripted')
  await eventually(() => expect(requests).toEqual(['/seen']))

  // Its scripts read the files of the workspace, and no others.
  const secret = join(home, 'secret.txt')
  writeFileSync(secret, 'secret')
  writeFileSync(join(folder, 'data.txt'), 'data')
  symlinkSync(secret, join(folder, 'link.txt'))
  // One file of the workspace, then three ways out of it: a link, a relative path and an absolute
  // one. The answers are shown in this order.
  const places = ['data.txt', 'link.txt', '../secret.txt', secret]
  writeFileSync(
    file,
    `<h1></h1><script>
      const read = (place) => fetch(place).then((answer) => answer.text(), () => 'refused')
      Promise.all(${JSON.stringify(places)}.map(read)).then((texts) => {
        document.querySelector('h1').textContent = texts.join(' ')
      })
    </script>`,
  )
  await show('data refused refused refused')
  const originOf = async () =>
    new URL((await page.locator('webview iframe').getAttribute('src')) ?? '').origin
  const first = await originOf()
  const other = join(home, 'other')
  mkdirSync(other)
  writeFileSync(join(other, 'index.html'), '<h1>Other</h1>')
  await page.evaluate(async (path) => {
    const { id } = await window.vellDesktop.workspace.create('Other', path)
    await window.vellDesktop.workspace.setActive(id)
  }, other)
  await show('Other', join(other, 'index.html'))
  // With an origin for each workspace, the browser keeps apart what their previews store.
  expect(await originOf()).not.toBe(first)
})

test('busy agents that refuse to end do not outlive the application', async () => {
  // The agent resists its end, never finishes its prompt and has an equally stubborn child in a
  // process group of its own, which a signal to the agent's group wouldn't reach.
  const script: AgentScript = {
    stubborn: true,
    start: [{ child: 'own group', stubborn: true }],
    on: { prompt: [{ run: [{ wait: 'forever' }] }] },
  }
  const settings = { openToHomeOnLaunch: false }
  const app = await openApp({ folder: createHome(), env: scriptEnv(script), settings })
  const send = async (task: string) => {
    await app.page.locator('textarea:visible').last().fill(task)
    await app.page.keyboard.press('Enter')
  }
  const busyAgents = () =>
    app.page.evaluate(async () =>
      (await window.vellDesktop.session.listRuntimes())
        .filter(({ activity }) => activity === 'working')
        .map(({ pid }) => pid),
    )
  await send('one')
  await eventually(async () => expect(await busyAgents()).toHaveLength(1))
  await app.page
    .getByRole('button', { name: /^New session/ })
    .first()
    .click()
  await send('two')
  await eventually(async () => {
    // The prompt comes back while the first session still makes way.
    await app.page.keyboard.press('Enter')
    expect(await busyAgents()).toHaveLength(2)
  })
  const pids = await busyAgents()
  // Shows that processes() sees the agents; if it missed them, the close below couldn't notice one
  // left behind.
  expect(app.processes()).toEqual(expect.arrayContaining(pids))
  const ended = once(app.process, 'exit')
  // Fails when any process of the application is left.
  await app.close()
  expect(await ended).toEqual([0, null])
})

test('a login shell that hangs holds up no window and does not outlive the application', async () => {
  const { home, folder } = createProject({ 'new.txt': '' })
  execFileSync('git', ['init', '-q', folder])
  const shell = join(home, 'shell')
  // The shell ignores SIGTERM and loops for ever, so asking it to end isn't enough.
  writeFileSync(shell, "#!/bin/sh\ntrap '' TERM PIPE\nwhile :; do sleep 1; done\n", { mode: 0o755 })
  const app = await openApp({ home, folder, env: { SHELL: shell } })
  // count doesn't wait, so this looks at the window as it first shows: it mustn't claim there are
  // no changes before it knows.
  expect(await app.page.getByText('No working tree changes.').count()).toBe(0)
  await app.page.getByText('new.txt').waitFor()
  await app.close()
})
