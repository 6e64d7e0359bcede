import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults, RunOptions } from 'axe-core'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { converse, settled } from '../../dev/conversation'
import { BUILTIN_THEMES } from '../../shared/themes/builtin-themes'
import { resolveThemeVars } from '../../shared/themes/theme-vars'
import type { View } from '../../ui/store/views/views'
import { eventually } from '../eventually'
import { localRunFolder, writeRun } from '../workflow-runs'
import { createProject, openApp } from './app'

const LONG_PATH = `${'folder/'.repeat(40)}name.txt`

/** The button that opens each view from the one before. */
const VIEWS: Partial<Record<View, string | RegExp>> = {
  chat: 'Chat',
  sessions: 'Sessions',
  timeline: 'Timeline',
  'mission-control': 'Mission Control',
  notes: 'Notes',
  packages: 'Packages',
  skills: 'Skills',
  diagnostics: 'Diagnostics',
  team: 'Team',
  settings: 'Settings',
  home: 'Home',
  diff: /README\.md/,
}

/** What opens beside or over the chat: the keys that bring and close it, and what it shows then. */
const OVER_CHAT: Record<string, { open: string; close: string; shown: string }> = {
  diff: { open: 'ControlOrMeta+g', close: 'ControlOrMeta+g', shown: '.diff-viewer' },
  files: { open: 'ControlOrMeta+Shift+e', close: 'ControlOrMeta+Shift+e', shown: '[role="tree"]' },
  terminal: { open: 'Control+Backquote', close: 'Control+Backquote', shown: '.xterm' },
  models: { open: 'ControlOrMeta+Shift+m', close: 'Escape', shown: '.model-list-option' },
  palette: { open: 'ControlOrMeta+k', close: 'Escape', shown: 'role=dialog' },
}

declare const axe: { run(root: Node, options: RunOptions): Promise<AxeResults> }

const checker = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

async function faultsOf(page: Page, options: RunOptions = {}): Promise<string[]> {
  const { violations } = await page.evaluate(
    (options) =>
      axe.run(document, {
        ...options,
        resultTypes: ['violations'],
        // Chromium itself lets the keys reach what scrolls.
        rules: { 'scrollable-region-focusable': { enabled: false } },
      }),
    options,
  )
  return violations.flatMap(({ id, nodes }) =>
    nodes.map(({ html, any }) => `${id}: ${html.slice(0, 200)} (${any[0]?.message ?? ''})`),
  )
}

/** What shows no whole ring at its sides when the keys reach it. */
const cutRings = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    const before = document.activeElement
    const stops = document.querySelectorAll<HTMLElement>('button:enabled, input, select')
    const cut = [...stops].filter((stop) => {
      stop.focus({ focusVisible: true } as FocusOptions)
      if (document.activeElement !== stop) return false
      const { outlineStyle, outlineWidth, outlineOffset } = getComputedStyle(stop)
      const beyond =
        outlineStyle === 'none' ? 0 : parseFloat(outlineWidth) + parseFloat(outlineOffset)
      const { left, right } = stop.getBoundingClientRect()
      let frame = stop.parentElement
      while (frame && getComputedStyle(frame).overflow === 'visible') frame = frame.parentElement
      if (!frame || beyond <= 0) return false
      const edge = frame.getBoundingClientRect().left + frame.clientLeft
      return left - beyond < edge - 0.5 || right + beyond > edge + frame.clientWidth + 0.5
    })
    if (before instanceof HTMLElement) before.focus()
    return cut.map(({ outerHTML }) => `cut focus ring: ${outerHTML.slice(0, 200)}`)
  })

test('every view is fit for a screen reader, and can be read in every theme', {
  timeout: 240_000,
}, async () => {
  const { home, folder } = createProject({
    'README.md': 'Hello',
    [LONG_PATH]: '',
    '.vell/skills/tidy/SKILL.md': '---\nname: tidy\ndescription: Tidies up\n---\n',
  })
  execFileSync('git', ['init', '--quiet', folder])
  const { page } = await openApp({ home, folder, settings: { openToHomeOnLaunch: false } })
  // What fades or turns would be looked at half-way.
  await page.addStyleTag({
    content: '*, ::before, ::after { animation: none !important; transition: none !important }',
  })
  await page.getByText(/Vell running/).waitFor()
  await converse(page, 'markdown')
  await page.evaluate(checker)

  const faults: string[] = []
  const look = async (view: string) => {
    await settled(page)
    const found = await faultsOf(page)
    for (const { id, file } of BUILTIN_THEMES) {
      await page.evaluate(
        ([vars, kind]) => {
          const root = document.documentElement
          for (const [name, value] of Object.entries(vars)) root.style.setProperty(name, value)
          root.classList.toggle('light', kind === 'light')
          root.style.colorScheme = kind
        },
        [resolveThemeVars(file), file.kind] as const,
      )
      const unreadable = await faultsOf(page, { runOnly: ['color-contrast'] })
      found.push(...unreadable.map((fault) => `in ${id}, ${fault}`))
    }
    // Last, since a list closes when the focus leaves it.
    found.push(...(await cutRings(page)))
    faults.push(...found.map((fault) => `${view}: ${fault}`))
  }
  for (const [view, name] of Object.entries(VIEWS)) {
    await page.getByRole('button', { name, exact: true }).first().click()
    await page.locator('h1:visible').first().waitFor()
    await look(view)
  }
  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  for (const [name, { open, close, shown }] of Object.entries(OVER_CHAT)) {
    await page.keyboard.press(open)
    await page.locator(shown).first().waitFor()
    await look(name)
    await page.keyboard.press(close)
    await page.locator(shown).first().waitFor({ state: 'hidden' })
  }
  await converse(page, 'delegate the greeting')
  const subagents = page.getByRole('button', { name: 'Subagents', exact: true })
  await subagents.click()
  await page.getByRole('button', { name: 'Finished 2' }).click()
  await look('subagents')
  await subagents.click()
  await page.getByRole('button', { name: 'New task' }).click()
  await page.getByRole('dialog').waitFor()
  await look('task launcher')
  await page.keyboard.press('Escape')
  const history = [{ kind: 'toolResult', text: 'No', toolName: 'read', isError: true }]
  const result = { fine: true, parts: [{ name: 'one', size: 1, notes: null }] }
  const agents = [
    { id: 1, label: 'check', phase: 'Test', status: 'error', error: 'No', history, result },
  ]
  const pause = { status: 'paused', pauseReason: 'Waits', phases: ['Test'], currentPhase: 'Test' }
  writeRun(localRunFolder(folder), 'run', { ...pause, agents })
  for (const [name, shown] of [
    ['All Workflows', '.workflow-run'],
    [/^flow run/, '.workflow-agents'],
    [/check Test/, '.workflow-result'],
  ] as const) {
    await page.getByRole('button', { name }).click()
    await page.locator(shown).waitFor()
    await look(shown)
  }
  await page.getByRole('button', { name: 'Close workflow runs' }).click()
  expect(faults).toEqual([])

  // Of a long path the name is in sight.
  await page.keyboard.press('ControlOrMeta+g')
  const path = page.getByRole('region', { name: 'Diff' }).getByTitle(LONG_PATH, { exact: true })
  await eventually(async () => {
    // At one moment, since the view still finds its width.
    const [line, text] = await path.evaluate((line) =>
      [line, line.querySelector('bdi')!].map((element) => {
        const { width, right } = element.getBoundingClientRect()
        return { width, right }
      }),
    )
    expect(text!.width).toBeGreaterThan(line!.width)
    expect(text!.right).toBeLessThanOrEqual(line!.right + 1)
  })

  // Panes in a low window scroll and don't cover each other.
  await page.setViewportSize({ width: 800, height: 400 })
  await page.keyboard.press('ControlOrMeta+Shift+u')
  await page.getByRole('button', { name: 'Commit', exact: true }).click({ trial: true })
  await page.getByRole('heading', { name: 'Review', exact: true }).click({ trial: true })
  await page.keyboard.press('ControlOrMeta+Shift+u')
  await page.keyboard.press('ControlOrMeta+g')

  // The smallest window at a zoom of 200%.
  await page.setViewportSize({ width: 400, height: 300 })
  await page.keyboard.press('ControlOrMeta+n')
  await page.getByText('Your technical director').waitFor()
  const send = page.getByRole('button', { name: 'Send message' })
  await eventually(async () => {
    const { x, y, width, height } = (await send.boundingBox())!
    expect(x + width).toBeLessThan(400)
    expect(y + height).toBeLessThan(300)
  })
  await page.keyboard.press('ControlOrMeta+Shift+m')
  const models = (await page.locator('.model-list').boundingBox())!
  expect(models.x).toBeGreaterThanOrEqual(0)
  expect(models.x + models.width).toBeLessThanOrEqual(400)
  await page.keyboard.press('Escape')
  await page.locator('.project-picker > button').click()
  const isSeenToItsEnd = page.locator('.project-picker-menu').evaluate((menu) => {
    const { x, bottom } = menu.getBoundingClientRect()
    return menu.contains(document.elementFromPoint(x + 20, bottom - 5))
  })
  expect(await isSeenToItsEnd).toBe(true)
})
