import { mkdirSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { type AgentScript, readCommands, scriptEnv } from '../../dev/agent/testing'
import { createHome } from '../../dev/launch'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'
import { dropFiles } from './drop'
import { storeSession } from './session-files'

const endless: AgentScript = {
  on: { prompt: [[{ run: [{ say: 'Working on it.' }, { wait: 'forever' }] }]] },
}

async function openChat(script: AgentScript = {}, files: Record<string, string> = {}) {
  const { home, folder } = createProject(files, 'first')
  const log = join(home, 'agent.log')
  const app = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false },
    env: scriptEnv(script, log),
  })
  const { page } = app
  const composer = page.getByPlaceholder(/Ask Vell anything|Type to queue/)
  await page.getByText('Pick a project and describe what you want done.').waitFor()
  await composer.focus()
  return {
    app,
    page,
    home,
    composer,
    keys: page.keyboard,
    queue: page.getByRole('region', { name: 'Queued messages' }),
    /** What the agent was told, in short. */
    told: () => commandsIn(log),
  }
}

const commandsIn = (log: string) =>
  readCommands(log).flatMap(({ type, message = '' }) =>
    ['prompt', 'steer', 'abort'].includes(String(type)) ? `${type} ${message}`.trim() : [],
  )

const textOf = (composer: Locator) => composer.inputValue()

/** By the palette, and puts the caret into its text. */
async function openFile(page: Page, name: string): Promise<void> {
  await page.keyboard.press('ControlOrMeta+k')
  await page.keyboard.type(name)
  await page.getByRole('option', { name }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('textbox', { name }).click()
}

/** Long enough for the key to repeat. */
async function hold({ keyboard }: Page, key: string): Promise<void> {
  await keyboard.down(key)
  await keyboard.down(key)
  await keyboard.up(key)
}

test('Enter queues while a turn runs, Ctrl+Enter steers, Escape closes what is open, then stops', async () => {
  const { page, keys, composer, queue, told } = await openChat(endless, { 'notes.txt': '' })
  // A terminal leaves a low window little room above: the first command is in sight all the same.
  await page.setViewportSize({ width: 1000, height: 600 })
  await keys.press('Control+Backquote')
  await page.locator('.xterm-helper-textarea:focus').waitFor()
  await composer.focus()
  await keys.type('/')
  const firstCommand = page.getByRole('option').first()
  const tabs = await page.getByRole('banner').boundingBox()
  expect((await firstCommand.boundingBox())!.y).toBeGreaterThan(tabs!.y + tabs!.height)
  await keys.press('Backspace')
  await keys.type('go')
  await keys.press('Enter')
  await page.getByText('Working on it.').waitFor()

  await keys.type('later')
  await keys.press('Enter')
  await queue.getByText('later').waitFor()
  await queue.getByText('Sends when the agent finishes').waitFor()
  // What is queued scrolls in a low chat, and the message box stays above the pane below.
  await keys.press('ControlOrMeta+Shift+e')
  const tree = await page.getByRole('region', { name: 'File tree' }).boundingBox()
  const { y, height } = (await composer.boundingBox())!
  expect(y + height).toBeLessThan(tree!.y)
  await keys.press('ControlOrMeta+Shift+e')
  await composer.focus()
  await keys.type('faster')
  await keys.press('ControlOrMeta+Enter')
  await eventually(() => expect(told()).toEqual(['prompt go', 'steer faster']))

  await keys.type('/')
  expect((await firstCommand.boundingBox())!.y).toBeGreaterThan(0)
  await keys.press('Control+Backquote')
  await hold(page, 'Escape')
  await page.getByRole('listbox').waitFor({ state: 'detached' })
  expect(await textOf(composer)).toBe('/')
  const projects = page.getByTitle('Click to switch')
  await projects.click()
  await page.getByText('Open project…').waitFor()
  await keys.press('Escape')
  await page.getByText('Open project…').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Edit & resend' }).first().click()
  const edit = page.getByRole('textbox', { name: 'Edit & resend' })
  await edit.press('!')
  await keys.press('Escape')
  expect(await textOf(edit)).toBe('go!')
  await keys.press('Backspace')
  await keys.press('Escape')
  await edit.waitFor({ state: 'detached' })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await openFile(page, 'notes.txt')
  await page.locator('.cm-lineNumbers').click()
  await keys.press('Escape')
  await button('Close editor').click()
  await keys.press('ControlOrMeta+f')
  await keys.type('go')
  await button('Next match (Enter)').focus()
  await keys.press('Escape')
  await page.getByRole('search').waitFor({ state: 'detached' })
  await button('Sessions').click()
  const search = page.getByRole('searchbox')
  await search.fill('go')
  await keys.press('Escape')
  expect(await search.inputValue()).toBe('')
  await button('Chat').click()
  expect(told()).not.toContain('abort')
  await keys.press('Escape')
  await eventually(() => expect(told()).toContain('abort'))
  await queue.getByText(/Paused/).waitFor()
  // The agent had not read it yet.
  await eventually(async () => expect(await textOf(composer)).toBe('faster\n\n/'))

  await queue.getByRole('button', { name: 'Edit' }).press('Enter')
  expect(await textOf(composer)).toBe('later\nfaster\n\n/')
  await queue.waitFor({ state: 'detached' })
  await keys.type('!')
  expect(await textOf(composer)).toBe('later!\nfaster\n\n/')
  expect(told()).toHaveLength(3)
})

test('commands and files are chosen with the keys, and nothing is sent', async () => {
  const { page, keys, composer, told } = await openChat({}, { 'main.c': '', 'domain.md': '' })
  await keys.type('see @mai')
  await page.getByRole('option', { name: 'domain.md' }).waitFor()
  await keys.press('ArrowDown')
  await hold(page, 'Enter')
  expect(await textOf(composer)).toBe('see @domain.md ')
  await keys.press('ControlOrMeta+z')
  expect(await textOf(composer)).toBe('see @mai')
  await keys.press('End')
  await keys.type('n')
  await page.getByRole('option', { name: 'main.c' }).waitFor()
  await keys.press('Home')
  await page.getByRole('listbox').waitFor({ state: 'detached' })
  await keys.press('ControlOrMeta+a')

  await keys.type('/new')
  await page.getByRole('option', { name: '/new' }).first().waitFor()
  await keys.press('Tab')
  await eventually(async () => expect(await textOf(composer)).toBe(''))

  // An input method's Enter takes its word and nothing else.
  await composer.focus()
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Input.imeSetComposition', {
    text: 'にほん',
    selectionStart: 3,
    selectionEnd: 3,
  })
  for (const type of ['rawKeyDown', 'keyUp'] as const) {
    await devtools.send('Input.dispatchKeyEvent', {
      type,
      key: 'Enter',
      windowsVirtualKeyCode: 229,
    })
  }
  await devtools.send('Input.insertText', { text: '日本' })
  expect(await textOf(composer)).toBe('日本')
  expect(told()).toEqual([])
  await keys.press('Enter')
  await eventually(() => expect(told()).toEqual(['prompt 日本']))
})

test('undo changes only the field that has the keys, also below the steps of others', async () => {
  const { page, keys, composer, told } = await openChat({}, { 'main.ts': 'const a = 1' })
  const editor = page.getByRole('textbox', { name: 'main.ts' })
  const shown = async () => [await textOf(composer), await editor.innerText()]
  const press = (key: string) => keys.press(`ControlOrMeta+${key}`)
  await keys.type('help')
  await press('Shift+e')
  await page.getByRole('treeitem', { name: 'main.ts' }).click()
  await editor.click()
  await press('End')
  await keys.type(' + 41')

  await composer.focus()
  await press('z')
  expect(await shown()).toEqual(['', 'const a = 1 + 41'])
  await press('z')
  await press('Shift+z')
  expect(await shown()).toEqual(['help', 'const a = 1 + 41'])

  await press('k')
  const palette = page.getByRole('combobox')
  await palette.waitFor()
  await keys.type('x')
  for (const _ of 'xyz') await press('z')
  expect(await palette.inputValue()).toBe('')
  await keys.press('Escape')
  await palette.waitFor({ state: 'detached' })
  expect(await shown()).toEqual(['help', 'const a = 1 + 41'])

  // The editor has a history of its own, which the Edit menu reaches too.
  await editor.focus()
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: ['undo'] })
  expect(await shown()).toEqual(['help', 'const a = 1'])
  await press('Shift+z')

  await composer.focus()
  await keys.press('Enter')
  await eventually(() => expect(told()).toEqual(['prompt help']))
  await press('z')
  expect(await shown()).toEqual(['', 'const a = 1 + 41'])
  await editor.focus()
  await press('z')
  expect(await shown()).toEqual(['', 'const a = 1'])
})

test('on a Cyrillic keyboard the keys for searching and for the next model are where they were', async () => {
  const { page, home } = await openChat()
  const devtools = await page.context().newCDPSession(page)
  async function press(key: string, place: string, modifiers: number) {
    const more = { key, code: `Key${place}`, modifiers, windowsVirtualKeyCode: place.charCodeAt(0) }
    await devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...more })
    await devtools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...more })
  }
  const [ctrl, shift] = [2, 8]
  await press('з', 'P', ctrl)
  await eventually(() =>
    expect(readCommands(join(home, 'agent.log')).map(({ type }) => type)).toContain('cycle_model'),
  )
  const files = page.getByRole('dialog', { name: 'Search workspace' })
  await press('А', 'F', ctrl + shift)
  await files.waitFor()
  await press('А', 'F', ctrl + shift)
  await files.waitFor({ state: 'detached' })
  await press('а', 'F', ctrl)
  await page.getByRole('search').waitFor()
})

test('drafts and attachments follow their workspace, also under an earlier prompt', async () => {
  const { app, page, home, keys, composer } = await openChat()
  await keys.type('first prompt')
  await keys.press('Enter')
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  const note = join(home, 'note.txt')
  writeFileSync(note, 'remember')
  const second = join(home, 'second')
  mkdirSync(second)

  await page.getByRole('button', { name: 'Attach file' }).click()
  await app.choosePath(note)
  const chip = page.getByRole('button', { name: 'Remove: note.txt' })
  await chip.waitFor()
  await page.locator('.composer-text:focus').waitFor()
  await keys.type('half a thought')
  await keys.press('ArrowUp')
  expect(await textOf(composer)).toBe('first prompt')
  await keys.press('ControlOrMeta+z')
  expect(await textOf(composer)).toBe('half a thought')
  await keys.press('End')
  await keys.press('ArrowUp')
  expect(await textOf(composer)).toBe('first prompt')

  await keys.press('ControlOrMeta+o')
  await app.choosePath(second)
  await eventually(async () => expect(await textOf(composer)).toBe(''))
  expect(await chip.count()).toBe(0)
  await keys.press('ControlOrMeta+Shift+BracketLeft')
  await eventually(async () => expect(await textOf(composer)).toBe('half a thought'))
  await chip.waitFor()

  await page.getByRole('button', { name: 'Edit & resend' }).first().click()
  await page.getByRole('textbox', { name: 'Edit & resend' }).fill('first prompt, better')
  await keys.press('ControlOrMeta+Shift+BracketLeft')
  await eventually(async () => expect(await textOf(composer)).toBe(''))
  await keys.press('ControlOrMeta+Shift+BracketLeft')
  await eventually(async () =>
    expect(await textOf(composer)).toBe('first prompt, better\n\nhalf a thought'),
  )
})

test('keys from the command line take nothing away from what is being written or waits', async () => {
  const { page, keys, composer, queue } = await openChat({
    on: { prompt: [[{ run: [{ say: 'Hello.' }] }], [{ run: [{ wait: 'forever' }] }]] },
  })
  await keys.type('first prompt')
  await keys.press('Enter')
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  const rows = 'a line that takes several rows '.repeat(9)
  await composer.fill(rows)
  await keys.press('ArrowUp')
  expect(await textOf(composer)).toBe(rows)

  await keys.press('ControlOrMeta+a')
  await keys.type('two words')
  await page.evaluate(() => document.body.setAttribute('data-kept', ''))
  await keys.press('Control+r')
  await keys.press('Control+w')
  expect(await textOf(composer)).toBe('two words')

  await keys.press('Enter')
  await keys.type('later')
  await keys.press('Enter')
  await queue.getByText('later').waitFor()
  await keys.press('Control+r')
  await keys.press('Control+w')
  expect(await page.locator('body[data-kept]').count()).toBe(1)
})

test('whoever writes on after a click writes the message, and presses nothing again', async () => {
  const script: AgentScript = {
    on: { prompt: [[{ run: [{ say: 'Hello.' }] }], [{ run: [{ wait: 'forever' }] }]] },
  }
  const { page, keys, composer, told } = await openChat(script, { 'notes.txt': '' })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await keys.type('hello')
  await keys.press('Enter')
  await page.getByText('Hello.').waitFor()

  await button('compact').click()
  await keys.type('fix the ')
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('hello').click()
  await keys.type('login ')
  await keys.press('ControlOrMeta+Shift+e')
  await openFile(page, 'notes.txt')
  await button('Close editor').click()
  await keys.type('pa')
  await button('Branch from here').click()
  await page.getByText('Branched from: "hello"').waitFor()
  await keys.type('ge')
  expect(await textOf(composer)).toBe('fix the login page')
  // What has a text of its own keeps its words.
  await keys.press('ControlOrMeta+f')
  await keys.type('hel')
  await button('Next match (Enter)').click()
  await keys.type('lo')
  expect(await page.getByRole('search').getByRole('textbox').inputValue()).toBe('hello')
  await keys.press('Escape')
  // A choice about the prompt leaves Enter to it.
  await button('Thinking effort: medium').click()
  await button('high').click()
  await keys.press('Enter')
  await eventually(() => expect(told()).toEqual(['prompt hello', 'prompt fix the login page']))

  await keys.type('only')
  await button('Stop generating').click()
  await keys.type(' the form')
  expect(await textOf(composer)).toBe('only the form')
})

test('an input method has the message box after a click, and its own keys press and empty nothing', async () => {
  const { page, keys, composer, told } = await openChat({
    on: { prompt: ['One.', 'Two.'].map((text) => [{ run: [{ say: text }] }]) },
  })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const isIn = (control: Locator) => control.evaluate((one) => one === document.activeElement)
  await keys.type('hello')
  await keys.press('Enter')
  await button('Send message').waitFor()

  await page.getByText('One.').hover()
  await button('Copy').last().click()
  expect(await isIn(composer)).toBe(true)
  await button('Insert note').click()
  await page.getByRole('dialog').waitFor()
  await keys.press('Escape')
  expect(await isIn(composer)).toBe(true)
  await button('Notes').click()
  await button('Chat').click()
  expect(await isIn(composer)).toBe(true)
  const diff = button('Diff viewer (Ctrl+G)')
  await diff.click()
  expect(await isIn(composer)).toBe(true)
  // Who came by keys goes on from there.
  await diff.press('Enter')
  expect(await isIn(diff)).toBe(true)

  const retry = button('Retry')
  await retry.focus()
  await keys.press('Control+Space')
  await keys.press('Shift+Space')
  await keys.press('Space')
  await page.getByText('Two.').waitFor()
  await button('Send message').waitFor()
  expect(told()).toEqual(['prompt hello', 'prompt hello'])

  await button('Notes').click()
  const search = page.getByRole('searchbox')
  await search.fill('ni')
  const devTools = await page.context().newCDPSession(page)
  await devTools.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    key: 'Escape',
    code: 'Escape',
    windowsVirtualKeyCode: 229,
  })
  expect(await search.inputValue()).toBe('ni')
})

test('what is typed on the way to another project is for that one, however slow it opens', async () => {
  const { app, page, home, keys, told } = await openChat()
  const field = page.locator('.composer-text')
  const second = join(home, 'second')
  mkdirSync(second)
  await keys.type('first prompt')
  await keys.press('Enter')
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  await keys.press('ControlOrMeta+o')
  await app.choosePath(second)
  const projects = page.getByRole('navigation', { name: 'Project' })
  const project = (name: string) => projects.locator('[data-current]', { hasText: name })
  await project('second').waitFor()
  await page.locator('.composer-text:focus').waitFor()
  await keys.type('half a thought')

  app.process.kill('SIGSTOP')
  await keys.press('ControlOrMeta+Shift+BracketLeft')
  await keys.type('at once')
  await keys.press('Enter')
  await keys.type('for the ')
  app.process.kill('SIGCONT')
  await project('first').waitFor()
  await keys.type('first')
  expect(await textOf(field)).toBe('for the first')
  await eventually(() => expect(told()).toEqual(['prompt first prompt', 'prompt at once']))
  await page.getByRole('main').getByText('first prompt', { exact: true }).first().waitFor()

  await keys.press('ControlOrMeta+Shift+BracketRight')
  await eventually(async () => expect(await textOf(field)).toBe('half a thought'))
  await project('second').waitFor()

  await page.getByRole('button', { name: 'View all' }).click()
  const session = page.locator('.session-entry', { hasText: 'first prompt' })
  await session.waitFor()
  app.process.kill('SIGSTOP')
  await session.click()
  await page.locator('.composer-text:focus').waitFor()
  await keys.type(' one')
  expect(await textOf(field)).toBe('for the first one')
  app.process.kill('SIGCONT')
  await project('first').waitFor()

  app.process.kill('SIGSTOP')
  await keys.press('ControlOrMeta+Shift+BracketRight')
  expect(await textOf(field)).toBe('half a thought')
  await keys.press('ControlOrMeta+Shift+BracketRight')
  expect(await textOf(field)).toBe('for the first one')
  app.process.kill('SIGCONT')
})

test('what is typed while a session comes up waits for it', async () => {
  const home = createHome()
  const [folder, log, ready] = ['first', 'agent.log', 'ready'].map((name) => join(home, name))
  mkdirSync(folder!)
  storeSession(home, {
    name: 'earlier',
    cwd: folder!,
    messages: [{ role: 'user', text: 'remember the milk' }],
  })
  const { page } = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false },
    env: scriptEnv({ start: [{ wait: { file: ready! } }] }, log),
  })
  const field = page.locator('.composer-text')
  await page.getByPlaceholder('Vell agent is not running...').waitFor()
  await page.locator('.composer-text:focus').waitFor()
  await page.keyboard.type('early')
  await page.keyboard.press('Enter')
  await page.getByRole('region', { name: 'Queued messages' }).getByText('early').waitFor()
  await page.keyboard.type('half a th')
  writeFileSync(ready!, '')
  const conversation = page.getByRole('main')
  await conversation.getByText('remember the milk').first().waitFor()
  await conversation.getByText('early', { exact: true }).first().waitFor()
  await page.keyboard.type('ought')
  expect(await textOf(field)).toBe('half a thought')
  await eventually(() => expect(commandsIn(log!)).toEqual(['prompt early']))
})

test('a new session is empty from the first moment, with nothing to load', async () => {
  const { page, keys, told } = await openChat({
    on: { get_messages: [{ wait: 300 }, { ordinary: true }] },
  })
  await keys.type('go')
  await keys.press('Enter')
  await eventually(() => expect(told()).toEqual(['prompt go']))
  await page.evaluate(() => {
    new MutationObserver(() => {
      if (document.querySelector('.chat-loading')) document.body.dataset.hasLoaded = ''
    }).observe(document.body, { childList: true, subtree: true })
  })
  await keys.press('ControlOrMeta+n')
  await page.getByText('Pick a project and describe what you want done.').waitFor()
  // Longer than its history takes.
  await page.waitForTimeout(600)
  expect(await page.locator('body[data-has-loaded]').count()).toBe(0)
})

test('a prompt whose agent does not start comes back', async () => {
  const { page, keys, composer } = await openChat({ start: [[], ...Array(5).fill([{ exit: 1 }])] })
  await keys.type('help')
  await keys.press('Enter')
  await page.getByRole('button', { name: 'Stop generating' }).waitFor()
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  await page.evaluate(() => window.vellDesktop.vell.stop())
  await keys.type('and then?')
  await keys.press('Enter')
  await page.getByPlaceholder('Vell agent is not running...').waitFor()
  const field = page.locator('.composer-text')
  await eventually(async () => expect(await textOf(field)).toBe('and then?'))
  expect(await composer.count()).toBe(0)

  await field.focus()
  await keys.type(' Hello?')
  await keys.press('Enter')
  expect(await textOf(field)).toBe('and then? Hello?')
})

test('of three dropped files the one too large is refused, and says why', async () => {
  const { page, home, keys, told } = await openChat()
  const files = ['a.txt', 'huge.log', 'c.txt'].map((name) => join(home, name))
  for (const file of files) writeFileSync(file, 'text')
  truncateSync(files[1]!, 25 * 1024 * 1024 + 1)
  await dropFiles(page, files, { x: 700, y: 300 })
  await page.getByRole('alert').getByText('huge.log: Attachment is too large (max 25 MB)').waitFor()
  for (const name of ['a.txt', 'c.txt']) {
    await page.getByRole('button', { name: `Remove: ${name}` }).waitFor()
  }
  expect(await page.getByRole('button', { name: /^Remove:/ }).count()).toBe(2)
  await keys.type('look')
  await keys.press('Enter')
  await eventually(() => expect(told()[0]).toMatch(/^prompt look\n\n.*a\.txt(.|\n)*c\.txt/))
})

test('what is written to an agent that no longer waits for it comes back', async () => {
  const plan = { type: 'extension_ui_request', id: 'plan', method: 'editor', timeout: 300 }
  const { page, keys, composer } = await openChat({
    on: { prompt: [[{ run: [{ send: plan }, { wait: 'forever' }] }]] },
  })
  await keys.type('go')
  await keys.press('Enter')
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('textbox').fill('First the roof')
  await page.waitForTimeout(300)
  await dialog.getByRole('button', { name: 'Save' }).click()
  await dialog.waitFor({ state: 'detached' })
  await eventually(async () => expect(await textOf(composer)).toBe('First the roof'))
})

test('a question stops counting when the user touches it', async () => {
  const question = {
    question: 'Which way?',
    options: [{ label: 'Left' }, { label: 'Right' }],
    recommended: 'Left',
    timeoutSeconds: 5,
  }
  const { page, keys } = await openChat({
    on: { prompt: [[{ run: [{ call: { name: 'ask_user', arguments: question } }] }]] },
  })
  await keys.type('go')
  await keys.press('Enter')
  const card = page.getByRole('region', { name: 'Decision needed' })
  await card.getByText(/recommended option is used in/).waitFor()
  await card.getByRole('button', { name: /Other/ }).press('Enter')
  await card.getByText(/recommended option is used in/).waitFor({ state: 'detached' })
  await keys.type('Straight on')
  // In a low window the question scrolls and stays below the tabs.
  await page.setViewportSize({ width: 1000, height: 320 })
  const tabs = await page.getByRole('banner').boundingBox()
  expect((await card.boundingBox())!.y).toBeGreaterThan(tabs!.y + tabs!.height)
  // Longer than it would have counted.
  await page.waitForTimeout(6000)
  await card.getByRole('button', { name: 'Answer' }).press('Enter')
  await page.getByText('Straight on').first().waitFor()
})
