import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { scriptEnv } from '../../dev/agent/testing'
import { converse } from '../../dev/conversation'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'
import { dropFiles } from './drop'
import { storeSession } from './session-files'

/** Few characters, a billion shapes. */
const COSTLY_PICTURE = `<svg xmlns="http://www.w3.org/2000/svg"><rect id="s0" width="9" height="9"/>${Array.from(
  { length: 9 },
  (_, n) => `<g id="s${n + 1}">${`<use href="#s${n}"/>`.repeat(10)}</g>`,
).join('')}</svg>`
const BLURRED_PICTURE = `<svg xmlns="http://www.w3.org/2000/svg">${'<rect style="filter: blur(9px)"/>'.repeat(201)}</svg>`

const FILES = {
  'one/main.ts': 'export const place = "one"\r\n',
  'two/main.ts': 'export const place = "two"\r\n',
  'guide.md': '# The guide\n\nRead **on**.\n',
  'page.html': '\uFEFF<h1>Old page</h1>',
  'costly.svg': BLURRED_PICTURE,
  'dot.svg': `<!DOCTYPE svg [<!ENTITY ns_svg "http://www.w3.org/2000/svg">]>
<svg xmlns="&ns_svg;" width="20" height="20"><circle r="9"/></svg>`,
}

test('files open from a message and the palette, are edited and saved, and no edit is lost', async () => {
  const { home, folder } = createProject(FILES)
  for (const args of [
    ['init', '-q'],
    ['add', '.'],
  ])
    execFileSync('git', args, { cwd: folder })
  const read = (name: string) => readFileSync(join(folder, name), 'utf8')
  const app = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false },
    // As when it is started by a hook or an alias of git, in another repository.
    env: {
      GIT_DIR: home,
      GIT_WORK_TREE: home,
      ...scriptEnv({ on: { prompt: [{ run: [{ say: 'See `two/main.ts` and `guide.md`.' }] }] } }),
    },
  })
  const { page } = app
  const { keyboard } = page
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const text = (name: string) => page.getByRole('textbox', { name, exact: true })
  const openByName = async (name: string) => {
    await keyboard.press('ControlOrMeta+k')
    await keyboard.type(name)
    await page.getByRole('option', { name }).first().waitFor()
    await keyboard.press('Enter')
  }

  /** Though others come in above it, those next to it are written anew, and more changes below. */
  const keepsLineInPlace = async (name: string) => {
    const lines = Array.from({ length: 200 }, (_, n) => `line ${n}\n\n`).join('')
    const shown = page.getByRole('region', { name })
    const place = async () => (await shown.getByText('line 99').boundingBox({ timeout: 100 }))!.y
    writeFileSync(join(folder, name), lines)
    await converse(page, 'Many lines?')
    await shown.getByText('line 1', { exact: true }).waitFor()
    const view = shown.locator('.cm-scroller, .file-preview-text')
    await eventually(async () => {
      await view.evaluate((element) => element.scrollBy(0, 200))
      expect(await place()).toBeLessThan(600)
    })
    const before = await place()
    const next = lines
      .replace('line 100', 'changed')
      .replaceAll(/line ([78].|9[0-8])\n/g, 'new $1\n')
    writeFileSync(join(folder, name), `new\n\n${next}`)
    await converse(page, 'One more?')
    await shown.getByText('changed').waitFor()
    await eventually(async () => expect(await place()).toBeCloseTo(before, -1))
  }

  await page.getByText('Vell running').waitFor()
  await converse(page, 'Where?')
  await page.getByRole('button', { name: 'two/main.ts' }).click()
  const editor = text('two/main.ts')
  await editor.getByText('"two"').waitFor()

  await editor.click()
  await keyboard.press('ControlOrMeta+End')
  await keyboard.press('Tab')
  await keyboard.type('// more')
  await press('Save file')
  await page.getByText('saved', { exact: true }).waitFor()
  expect(read('two/main.ts')).toBe('export const place = "two"\r\n  // more')
  expect(read('one/main.ts')).toBe(FILES['one/main.ts'])

  await editor.locator('xpath=..').locator('.cm-git-added').nth(1).waitFor({ state: 'attached' })

  // Another file, closing the pane, closing the window: each asks. Saving left the keys to the text.
  await keyboard.type('draft ')
  await openByName('guide.md')
  await page.getByText('Discard unsaved changes to main.ts?').waitFor()
  await press('Keep editing')
  await press('Close editor')
  await press('Keep editing')
  await page.close({ runBeforeUnload: true })
  await page.getByText('Discard unsaved changes to main.ts?').waitFor()
  await app.answer('Keep editing')
  await editor.getByText('draft ').waitFor()

  // A save that fails says why and keeps the text.
  const file = join(folder, 'two/main.ts')
  rmSync(file)
  mkdirSync(file)
  await press('Save file')
  await page.getByRole('alert').getByText('EISDIR').waitFor()
  await editor.getByText('draft ').waitFor()
  rmSync(file, { recursive: true })

  // An agent's change is not overwritten unasked, not even one that can't be shown here: in
  // another encoding, or too long. Its line breaks are no edit of ours.
  const text16 = Buffer.from('\uFEFFby the agent', 'utf16le')
  for (const bytes of [text16, Buffer.alloc(26 << 20, 'a'), Buffer.from('by the agent\n')]) {
    writeFileSync(file, bytes)
    await press('Save file')
    await page.getByText('main.ts was changed on disk').waitFor()
    await press('Keep editing')
    expect(readFileSync(file).equals(bytes)).toBe(true)
  }
  await press('Revert changes')
  await editor.getByText('by the agent').waitFor()
  expect(await page.getByText('modified', { exact: true }).count()).toBe(0)

  writeFileSync(file, 'by the agent\nin its next turn\n')
  await converse(page, 'And now?')
  await editor.getByText('in its next turn').waitFor()
  // Undo takes back what was done here, the last of which was to take back the draft.
  await editor.click()
  await keyboard.press('ControlOrMeta+Z')
  await editor.getByText('draft ').waitFor()
  await editor.getByText('in its next turn').waitFor()
  await keyboard.press('ControlOrMeta+Shift+Z')
  await keepsLineInPlace('two/main.ts')

  await openByName('guide.md')
  await page.getByRole('heading', { name: 'The guide' }).waitFor()
  await keepsLineInPlace('guide.md')
  await openByName('costly.svg')
  const costly = page.getByRole('region', { name: 'costly.svg' })
  await costly.getByText('blur(9px)').first().waitFor()
  await costly.getByRole('button', { name: 'Render SVG' }).click()
  await costly.getByRole('img', { name: 'Rendered SVG' }).waitFor()
  writeFileSync(join(folder, 'costly.svg'), COSTLY_PICTURE)
  await costly.getByText('<use href="#s0"/>').first().waitFor()
  await openByName('dot.svg')
  const image = page.getByRole('img', { name: 'dot.svg' })
  const hasWidth = (width: number) =>
    eventually(async () =>
      expect(await image.evaluate((shown) => (shown as HTMLImageElement).naturalWidth)).toBe(width),
    )
  await hasWidth(20)
  const ground = await image.evaluate((shown) => getComputedStyle(shown).backgroundColor)
  expect(ground).toBe('rgb(255, 255, 255)')

  // Previews follow the disk.
  writeFileSync(join(folder, 'dot.svg'), FILES['dot.svg'].replace('width="20"', 'width="30"'))
  await hasWidth(30)
  await openByName('page.html')
  const preview = page.frameLocator('webview iframe')
  await preview.getByText('Old page').waitFor()
  writeFileSync(join(folder, 'page.html'), FILES['page.html'].replace('Old', 'New'))
  await preview.getByText('New page').waitFor()

  await page.getByRole('button', { name: /source/i }).click()
  await text('page.html').click()
  await keyboard.press('ControlOrMeta+Home')
  await keyboard.type('first\n')
  await press('Save file')
  await eventually(() => expect(read('page.html')).toBe('\uFEFFfirst\n<h1>New page</h1>'))
})

test('text that is cut, pasted or dragged is all there, and a folder dropped on a file opens', async () => {
  const code = Array.from({ length: 300 }, (_, n) => `const line${n} = ${n}\n`)
  const { home, folder } = createProject({ 'main.ts': code.join('') })
  const { page } = await openApp({ home, folder, settings: { openToHomeOnLaunch: false } })
  const { keyboard, mouse } = page
  const editor = page.getByRole('textbox', { name: 'main.ts', exact: true })
  const word = editor.getByText('const', { exact: true }).first()
  const composer = page.locator('.composer-text')
  const choose = async (item: string, place: Locator) => {
    await place.click({ button: 'right' })
    await page.getByRole('menuitem', { name: item }).click()
  }
  const dragWord = async (target: Locator) => {
    const from = (await word.boundingBox())!
    const to = (await target.boundingBox())!
    await word.dblclick({ position: { x: 5, y: 5 } })
    await mouse.down()
    // A longer first step would select.
    await mouse.move(from.x + 9, from.y + 9)
    await mouse.move(to.x + 150, to.y + to.height / 2, { steps: 10 })
    await mouse.up()
  }
  const saved = async (text: string) => {
    await page.getByText('modified', { exact: true }).waitFor()
    await page.getByRole('button', { name: 'Save file' }).click()
    await eventually(() => expect(readFileSync(join(folder, 'main.ts'), 'utf8')).toBe(text))
  }
  await page.getByText('Vell running').waitFor()
  await keyboard.press('ControlOrMeta+Shift+e')
  await page.getByRole('treeitem', { name: 'main.ts' }).click()

  await editor.click()
  await keyboard.press('ControlOrMeta+Home')
  await keyboard.press('ArrowDown')
  await keyboard.press('ControlOrMeta+Shift+End')
  await choose('Cut', editor.locator('.cm-line').last())
  const clipboard = () => page.evaluate(() => navigator.clipboard.readText())
  await eventually(async () => expect(await clipboard()).toBe(code.slice(1).join('')))
  await saved('const line0 = 0\n')

  const pasted = `\n\n${'\tif (a) {\n'.repeat(30)}let`
  await page.evaluate((text) => navigator.clipboard.writeText(text), pasted)
  await word.dblclick()
  await choose('Paste', word)
  await saved(`${pasted} line0 = 0\n`)
  await editor.click()
  await keyboard.press('ControlOrMeta+a')
  await keyboard.type('const a')
  await keyboard.press('ControlOrMeta+a')
  await page.evaluate(async () => {
    const picture = new OffscreenCanvas(1, 1)
    picture.getContext('2d')
    const data = { 'image/png': picture.convertToBlob() }
    await navigator.clipboard.write([new ClipboardItem(data)])
  })
  await keyboard.press('ControlOrMeta+v')
  await choose('Paste', word)

  // A copy for the message box, which undo takes back there; within the file it moves.
  await composer.fill('See ')
  await dragWord(composer)
  await eventually(async () => expect(await composer.inputValue()).toBe('See const'))
  await keyboard.press('ControlOrMeta+z')
  await eventually(async () => expect(await composer.inputValue()).toBe('See '))
  await dragWord(editor.locator('.cm-line').first())
  await saved(' aconst')

  const { x, y } = (await editor.boundingBox())!
  const other = join(home, 'other')
  mkdirSync(other)
  await dropFiles(page, [join(folder, 'main.ts')], { x: x + 9, y: y + 9 })
  await page.waitForTimeout(300)
  expect(await editor.innerText()).toBe(' aconst')
  await dropFiles(page, [other], { x: x + 9, y: y + 9 })
  const projects = page.getByRole('navigation', { name: 'Project' })
  await projects.locator('[data-current]', { hasText: 'other' }).waitFor()
})

test('a project inside a repository shows its own changes, whoever makes them, and finds its texts', async () => {
  const { home, folder: repository } = createProject({
    'services/api/src/a.txt': 'one\n',
    'services/api/src/deep/found.txt': 'nothing\nthe needle\n',
    'services/api/v1/com/example/api/web/deep.txt': 'one\n',
    'src/a.txt': 'outside\n',
  })
  const git = (...args: string[]) => execFileSync('git', args, { cwd: repository })
  git('init', '-q')
  git('add', '.')
  git('-c', 'user.name=A', '-c', 'user.email=a@example.com', 'commit', '-qm', 'Start')
  writeFileSync(join(repository, 'src/a.txt'), 'changed outside\n')
  const app = await openApp({
    home,
    folder: join(repository, 'services/api'),
    settings: { openToHomeOnLaunch: false, permissionMode: 'trusted' },
    env: { SHELL: '/bin/bash' },
  })
  const { page } = app
  const { keyboard } = page
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const tree = page.getByRole('tree')
  const review = page.getByRole('complementary', { name: 'Review', exact: true })
  const file = (name: string) => tree.getByRole('treeitem', { name })

  await page.getByText('Vell running').waitFor()
  await press('File tree')
  await press('Review panel')
  await file('a.txt').waitFor()
  await review.getByText('No working tree changes.').waitFor()

  await converse(page, 'edit src/a.txt: one => two')
  await file('a.txt M').waitFor()
  await review.getByRole('button', { name: 'MOD src/a.txt' }).waitFor()
  await keyboard.press('Control+Backquote')
  await page.locator('.xterm.focus').waitFor()
  await keyboard.type('echo new > src/b.txt\n')
  await file('b.txt U').waitFor()
  await review.getByRole('button', { name: 'NEW src/b.txt' }).waitFor()
  expect(await review.getByRole('button', { name: /^(MOD|NEW)/ }).count()).toBe(2)

  // By keys alone, and the right one of two files of the same name.
  await tree.focus()
  for (const key of ['Home', 'ArrowRight', 'ArrowDown', 'Enter']) await keyboard.press(key)
  const editor = page.getByRole('textbox', { name: 'src/a.txt', exact: true })
  await editor.getByText('two').waitFor()
  const opened = join(repository, 'services/api/src/a.txt')
  rmSync(opened)
  await page.getByText('no such file').waitFor()
  writeFileSync(opened, 'two\nby another program\n')
  await editor.getByText('by another program').waitFor()
  await page.getByText('no such file').waitFor({ state: 'detached' })
  await editor.click()
  await keyboard.type('draft ')

  await keyboard.press('ControlOrMeta+Shift+F')
  const search = page.getByRole('dialog', { name: 'Search workspace' })
  await search.getByRole('button', { name: 'FILES', exact: true }).click()
  await search.getByRole('textbox').fill('needle')
  await search.getByRole('button', { name: 'Line 2: the needle' }).click()
  await page.getByText('Discard unsaved changes to a.txt?').waitFor()
  await keyboard.press('Escape')
  await page.getByText('Discard unsaved changes to a.txt?').waitFor({ state: 'hidden' })
  await search.getByText('1 results').waitFor()
  await editor.getByText('draft ').waitFor()

  await search.getByRole('button', { name: 'Line 2: the needle' }).click()
  await press('Discard changes')
  await search.waitFor({ state: 'hidden' })
  await page.getByRole('textbox', { name: 'src/deep/found.txt' }).getByText('needle').waitFor()

  await review.getByRole('button', { name: 'MOD src/a.txt' }).click()
  const diff = page.getByRole('region', { name: 'Diff' })
  await diff.getByText('src/a.txt').first().waitFor()

  // Neither tells any watch.
  const deep = 'v1/com/example/api/web/deep.txt'
  writeFileSync(join(repository, 'services/api', deep), 'two\n')
  await diff.getByText(deep).first().waitFor()
  git('add', '.')
  await diff.getByText(deep).first().waitFor({ state: 'detached' })

  // What was done in a terminal or an editor shows as soon as the window is used again.
  const cwd = join(repository, 'services/api')
  const messages = [{ role: 'user' as const, text: 'Asked in a terminal' }]
  storeSession(home, { name: 'outside', cwd, messages })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.getByText('Asked in a terminal').first().waitFor()
}, 120_000)
