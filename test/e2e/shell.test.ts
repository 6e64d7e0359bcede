import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { chromium } from 'playwright-core'
import { expect, inject, onTestFinished, test } from 'vitest'
import { createHome } from '../../dev/launch'
import { eventually } from '../eventually'
import { gone, listProcesses } from '../processes'
import { openApp } from './app'
import { dropFiles } from './drop'

test('a killed application takes its browser along', async () => {
  const app = await openApp()
  const started = app.processes()
  expect(started.length).toBeGreaterThan(2)
  app.process.kill('SIGKILL')
  await Promise.all(started.map((pid) => gone(pid)))
})

test('a killed browser takes the application along', async () => {
  const app = await openApp()
  const ended = once(app.process, 'exit')
  const browser = app.processes().find((pid) => {
    const command = listProcesses(pid)[0]?.command ?? ''
    return command.includes('--remote-debugging-pipe') && !command.includes('--type=')
  })
  process.kill(browser!, 'SIGKILL')
  await ended
})

test('a page whose process was killed comes back', async () => {
  const { page, browser, dataDir } = await openApp()
  const session = await browser.newBrowserCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  const crash = page.waitForEvent('crash')
  for (const { type, id } of processInfo) if (type === 'renderer') process.kill(id, 'SIGKILL')
  await crash
  // The one that Playwright knew stays dead to it.
  const [port, path] = readFileSync(join(dataDir, 'browser/DevToolsActivePort'), 'utf8').split('\n')
  await eventually(async () => {
    const again = await chromium.connectOverCDP(`ws://127.0.0.1:${port}${path}`)
    const [revived] = again.contexts()[0]!.pages()
    const parts = await revived?.locator('#root > *').count()
    await again.close()
    expect(parts).toBeGreaterThan(0)
  })
})

test('the application ends with whoever started it', async () => {
  const home = createHome()
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }))
  const run = join(inject('appDir'), 'dist/node_modules/electron/run.js')
  const launcher = `const { spawn } = require('node:child_process')
    const child = spawn(process.execPath, [${JSON.stringify(run)}, ${JSON.stringify(inject('appDir'))}],
      { stdio: ['ignore', 'ignore', 'ignore', 'ipc'] })
    console.log(child.pid)`
  const parent = spawn(process.execPath, ['-e', launcher], {
    env: { PATH: process.env.PATH, HOME: home },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const [pid] = await once(parent.stdout, 'data')
  parent.kill('SIGKILL')
  await gone(Number(pid), 20_000)
})

test('the page learns the path of a dropped and of a chosen file', async () => {
  const { page, home } = await openApp()
  const path = join(home, 'заметки 1.txt')
  writeFileSync(path, 'text')
  const paths = page.evaluate(
    () =>
      new Promise((resolve) => {
        const input = document.createElement('input')
        input.type = 'file'
        input.id = 'picker'
        input.addEventListener('change', () => {
          const [file] = input.files!
          resolve(window.vellDesktop.system.getPathForFile(file!))
        })
        document.body.append(input)
      }),
  )
  await page.locator('#picker').waitFor()
  const devtools = await page.context().newCDPSession(page)
  const { result } = await devtools.send('Runtime.evaluate', { expression: 'picker' })
  await devtools.send('DOM.setFileInputFiles', { files: [path], objectId: result.objectId })
  expect(await paths).toBe(path)

  const dropped = page.evaluate(
    () =>
      new Promise((resolve) => {
        addEventListener('dragover', (event) => event.preventDefault())
        addEventListener('drop', (event) => {
          const files = [...event.dataTransfer!.files]
          resolve(files.map((file) => window.vellDesktop.system.getPathForFile(file)))
        })
      }),
  )
  await dropFiles(page, [path, home], { x: 300, y: 300 })
  expect(await dropped).toEqual([path, home])
})

test('files are chosen in a dialog over the page', async () => {
  const app = await openApp()
  const { page, home } = app
  mkdirSync(join(home, 'project', 'inner'), { recursive: true })
  const open = () =>
    page.evaluate(() => window.vellDesktop.system.openDialog({ title: 'Pick one' }))

  const chosen = open()
  await app.choosePath(join(home, 'project'))
  expect(await chosen).toBe(join(home, 'project'))

  symlinkSync(join(home, 'project'), join(home, 'linked'))
  const walked = open()
  await page.getByRole('option', { name: 'linked' }).dblclick()
  await page.getByRole('option', { name: 'inner' }).click()
  await app.answer('Open')
  expect(await walked).toBe(join(home, 'linked', 'inner'))

  for (const typed of ['project', '~/project']) {
    const chosen = open()
    await app.choosePath(typed)
    expect(await chosen).toBe(join(home, 'project'))
  }

  writeFileSync(join(home, 'note.txt'), '')
  const refused = open()
  await app.choosePath(join(home, 'note.txt'))
  await page.locator('input[aria-invalid="true"]').waitFor()
  await app.choosePath(join(home, 'gone'))
  await page.locator('input[aria-invalid="true"]').waitFor()
  await app.choosePath(join(home, 'project'))
  expect(await refused).toBe(join(home, 'project'))

  // Typing narrows the list.
  const narrowed = open()
  const path = page.getByRole('textbox', { name: 'Path' })
  await page.getByRole('option', { name: 'linked' }).waitFor()
  await page.keyboard.type('proj')
  await eventually(async () =>
    expect(await page.getByRole('option').allTextContents()).toEqual(['../', 'project/']),
  )
  await path.press('ArrowDown')
  await path.press('ArrowDown')
  await path.press('Enter')
  expect(await narrowed).toBe(join(home, 'project'))

  const cancelled = open()
  await page.getByText('Pick one').waitFor()
  await page.keyboard.press('Escape')
  expect(await cancelled).toBeNull()

  // One is added and taken back in a moment.
  writeFileSync(join(home, 'other.txt'), '')
  const several = page.evaluate(() => window.vellDesktop.system.openAttachmentDialog())
  await page.getByRole('option', { name: 'note.txt' }).click()
  await page.getByRole('option', { name: 'other.txt' }).dblclick({ modifiers: ['ControlOrMeta'] })
  await app.answer('Open')
  expect(await several).toEqual([join(home, 'note.txt')])
})

test('a file is written over only by leave of the user', async () => {
  const app = await openApp()
  const taken = join(app.home, 'kept', 'rules.json')
  mkdirSync(dirname(taken))
  writeFileSync(taken, 'precious')
  const exported = app.page.evaluate(() => window.vellDesktop.permissionRules.exportToFile([]))
  await app.page.getByRole('option', { name: 'kept' }).dblclick()
  await app.page.getByRole('option', { name: 'rules.json' }).waitFor()
  // Replaces the name that is offered, but for its ending.
  await app.page.keyboard.type('rules')
  await app.page.keyboard.press('Enter')
  await app.answer('Cancel')
  await app.choosePath(taken)
  expect(readFileSync(taken, 'utf8')).toBe('precious')
  await app.answer('Replace')
  expect(await exported).toEqual({ ok: true })
  expect(readFileSync(taken, 'utf8')).toContain('"rules": []')
})

test('the menu gets the keys that the page leaves over', async () => {
  const { page } = await openApp()
  const actions = await page.evaluateHandle(() => {
    const seen: string[] = []
    window.vellDesktop.onMenuAction((action) => seen.push(action))
    addEventListener('keydown', (event) => {
      if (event.key === 'O' && event.shiftKey) event.preventDefault()
    })
    return seen
  })
  await page.keyboard.press('ControlOrMeta+Shift+O')
  await page.keyboard.press('ControlOrMeta+Shift+N')
  await page.keyboard.press('ControlOrMeta+O')
  await eventually(async () =>
    expect(await actions.jsonValue()).toEqual(['menu:new-workspace', 'menu:open-project']),
  )
})

test('links to the web open in the system browser, never here', async () => {
  const home = createHome()
  const opened = join(home, 'opened')
  const opener = join(home, 'bin', 'xdg-open')
  mkdirSync(join(home, 'bin'))
  writeFileSync(opener, `#!/bin/sh\necho "$1" >> '${opened}'\n`)
  chmodSync(opener, 0o755)
  const { page } = await openApp({
    home,
    env: { PATH: `${join(home, 'bin')}:${process.env.PATH}` },
  })
  const address = page.url()
  await page.evaluate(() => {
    document.body.insertAdjacentHTML(
      'afterbegin',
      '<a id="out" target="_blank" href="https://example.com/a?b=1&c=$(id)">out</a>' +
        '<a id="away" href="https://example.com/away">away</a>',
    )
    // Nor does the page leave for a place that no request leads to, or a form open a window.
    const blob = URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))
    for (const href of ['about:blank', blob]) {
      location.href = href
      Object.assign(document.createElement('a'), { href }).click()
    }
    const form = Object.assign(document.createElement('form'), { target: '_blank', action: blob })
    document.body.append(form)
    form.requestSubmit()
    const button = document.createElement('button')
    button.id = 'submits'
    // Of this one nobody hears.
    button.addEventListener('click', () => form.submit())
    document.body.append(button)
    document.getElementById('away')!.click()
    document.getElementById('out')!.click()
  })
  await eventually(() =>
    expect(readFileSync(opened, 'utf8')).toBe('https://example.com/a?b=1&c=$(id)\n'),
  )
  const stranger = page.context().waitForEvent('page')
  await page.locator('#submits').press('Enter')
  await stranger
  await eventually(() => expect(page.context().pages()).toHaveLength(1))
  expect(page.url()).toBe(address)
})

test('what the page stores is there at the next start', async () => {
  const first = await openApp({ keepHome: true })
  await first.page.evaluate(() => localStorage.setItem('kept', 'yes'))
  await first.close()
  const second = await openApp({ home: first.home })
  expect(await second.page.evaluate(() => localStorage.getItem('kept'))).toBe('yes')
})

test('the window asks the application before it closes', async () => {
  const app = await openApp()
  await app.page.evaluate(() => window.vellDesktop.ui.setEditorDirty(true, 'draft.md'))
  // As the button of the window's frame does it.
  await app.page.close({ runBeforeUnload: true })
  await app.answer('Keep editing')
  const ended = once(app.process, 'exit')
  // Until the answer has arrived, another close is the same question.
  await eventually(async () => {
    await app.page.close({ runBeforeUnload: true })
    await app.page.getByText('draft.md').waitFor({ timeout: 2000 })
  })
  await app.answer('Discard changes')
  await ended
})
