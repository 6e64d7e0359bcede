import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { scriptEnv } from '../../dev/agent/testing'
import { converse, settled } from '../../dev/conversation'
import { ROOT } from '../../dev/root'
import { type TextKey, translateIn } from '../../shared/i18n'
import { gitSandbox } from '../git'
import { createProject, openApp } from './app'
import { saveTeam, startTeam } from './live-team'

const { repo } = gitSandbox()

/** No language is stored, as at the very first start. */
const FRESH = { language: undefined }

/** Names of products, keys and formats, the team room's title and the practice agent's version. */
const STAYS_LATIN = new RegExp(
  `^(?:${[
    'Vell|Corvane|QOR|Verdane|Osk|Claude|Codex|Git|GitHub|Node|Windows|Linux|npm',
    'Ctrl|Cmd|Shift|Alt|Enter|Esc|Escape|Tab|PID|PATH|API|URL|JSON|HTML|CPU|GPU|token|shell',
    'Agent|WorkSpace|practice|agent',
  ].join('|')})$`,
)

const press = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).first().click()

/** The Latin words that a person sees or hears in the page. */
async function latinWords(page: Page): Promise<string[]> {
  await settled(page)
  const shown = await page.locator('body').innerText()
  const told = await page.evaluate(() =>
    ['title', 'aria-label', 'placeholder'].flatMap((name) =>
      [...document.querySelectorAll(`[${name}]`)].map((element) => element.getAttribute(name)),
    ),
  )
  // Paths and file names are nobody's language.
  const words = [shown, ...told].join(' ').replace(/[\w~.@:-]*(?:[/\\]|\.\w)[\w~.@/\\-]*/g, ' ')
  return (words.match(/[A-Za-z]{3,}/g) ?? []).filter((word) => !STAYS_LATIN.test(word))
}

async function chooseLanguage(page: Page, from: string, to: string): Promise<void> {
  const t = translateIn(from)
  // The one in the status bar, where there is one: the sidebar's would close them again.
  await page
    .getByRole('button', { name: t('common.settings'), exact: true })
    .last()
    .click()
  await page.getByRole('combobox', { name: 'Language' }).selectOption(to)
  await press(page, t('settings.actions.save'))
  await page.locator(`html[lang="${to}"]`).waitFor()
}

test('a first start is all in Chinese, with no font for it at hand, and has a way out', async () => {
  const { home, folder } = createProject({}, '花园')
  const fonts = join(home, 'fonts.conf')
  writeFileSync(
    fonts,
    `<fontconfig><dir>${join(ROOT, 'node_modules/katex/dist/fonts')}</dir></fontconfig>`,
  )
  const app = await openApp({ home, folder, settings: FRESH, env: { FONTCONFIG_FILE: fonts } })
  const { page } = app
  await page.getByText('打开一个工作区，或从上次停下的地方继续。').waitFor()
  // Other systems always have one.
  if (process.platform === 'linux') {
    await page.waitForFunction(() =>
      [...document.fonts].some(
        ({ family, status }) => /Sans SC/.test(family) && status === 'loaded',
      ),
    )
  }

  const english = await latinWords(page)
  await page.getByRole('button', { name: /^打开文件夹/ }).click()
  await page.getByRole('textbox', { name: '路径' }).waitFor()
  await app.answer('取消')
  for (const view of ['笔记', '技能', '会话', '时间线', '团队']) {
    await press(page, view)
    await page.locator('h1:visible').first().waitFor()
    english.push(...(await latinWords(page)))
  }
  expect([...new Set(english)]).toEqual([])

  await chooseLanguage(page, 'zh-Hans', 'en')
  await page.getByRole('heading', { name: 'Settings', exact: true }).waitFor()
})

test('in Chinese the agent asks for approval, a turn is summed up and a team takes a task', async () => {
  const folder = repo('project', { 'a.txt': 'one', 'b.txt': '', 'c.txt': '' })
  const reads = ['a', 'b', 'c'].map((name) => ({
    call: { name: 'read', arguments: { path: `${name}.txt` } },
  }))
  const edit = { name: 'edit', arguments: { path: 'a.txt', oldText: 'one', newText: 'two' } }
  const { page } = await openApp({
    folder,
    settings: { ...FRESH, openToHomeOnLaunch: false, permissionMode: 'ask-edits' },
    env: scriptEnv({ on: { prompt: [[{ run: [...reads, { call: edit }, { say: '好了。' }] }]] } }),
  })
  await page.getByText(/Vell 运行中/).waitFor()
  await converse(page, '请修改')
  const question = page.getByRole('dialog', { name: '允许 edit？' })
  await question.getByText('Vell 想要运行 edit 工具。').waitFor()
  await question.getByRole('button', { name: '确认' }).click()
  await page.getByText('读取了 3 个文件，编辑了 1 个文件').waitFor()

  await startTeam(page, await saveTeam(page, '小队', ['Scout']))
  await page.locator('textarea:visible').last().fill('edit a.txt: two => three')
  await press(page, '让团队执行')
  await page.getByText('1/1 已完成').first().waitFor()
  expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('three')
})

test('a change of language reaches page and main process, and counts take their forms', {
  timeout: 120_000,
}, async () => {
  const folder = repo('project', { 'README.md': '' })
  const { page } = await openApp({ folder, settings: { openToHomeOnLaunch: false } })
  const refusal = () =>
    page.evaluate(() => window.vellDesktop.system.openExternal('file:///').catch(String))
  await chooseLanguage(page, 'en', 'zh-Hans')
  expect(await refusal()).toContain('仅允许 http(s) URL')

  const counts = {
    ru: ['1 файл', '2 файла', '5 файлов', '21 файл', '111 файлов'],
    uk: ['1 файл', '2 файли', '5 файлів', '21 файл', '111 файлів'],
  }
  let spoken = 'zh-Hans'
  for (const [language, texts] of Object.entries(counts)) {
    await chooseLanguage(page, spoken, language)
    spoken = language
    const t = (key: TextKey) => translateIn(language)(key)
    expect(await refusal()).toContain(t('errors.system.externalUrlHttpOnly'))
    await press(page, t('sidebar.nav.chat'))
    if (language === 'ru') await page.keyboard.press('ControlOrMeta+g')
    for (const text of texts) {
      for (let at = 0; at < 111; at++) {
        const file = join(folder, `${at}.txt`)
        if (at < Number.parseInt(text, 10)) writeFileSync(file, 'new')
        else rmSync(file, { force: true })
      }
      await press(page, t('diff.refreshAriaLabel'))
      await page.locator('.diff-viewer').getByText(text, { exact: true }).waitFor()
    }
  }
})
