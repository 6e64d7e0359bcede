/*
 * Walks one running application through its views, overlays, subagents, task launcher and workflow
 * runs, and gathers the accessibility faults of each in one list that has to be empty. Gathering
 * them lets a single run name every fault instead of stopping at the first. After that the same
 * page is squeezed into smaller sizes to check that paths, panes, buttons and menus stay in sight.
 * The steps build on each other: each expects the page as the one before left it, so whatever a
 * step opens it has to close again if the next step needs it gone.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { converse } from '../../dev/conversation'
import type { View } from '../../ui/store/views/views'
import { eventually } from '../eventually'
import { localRunFolder, writeRun } from '../workflow-runs'
import { createProject, openApp } from './app'
import { accessibilityFaults } from './axe'

/**
 * Seven characters forty times and then name.txt make 288, enough to overflow its line in the
 * diff.
 */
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

// The long timeout is for the looks: accessibilityFaults checks the contrast again for each
// built-in theme.
test('every view is fit for a screen reader, and can be read in every theme', {
  timeout: 240_000,
}, async () => {
  const { home, folder } = createProject({
    'README.md': 'Hello',
    [LONG_PATH]: '',
    '.vell/skills/tidy/SKILL.md': '---\nname: tidy\ndescription: Tidies up\n---\n',
  })
  // Nothing is committed, so the files written above are untracked and the diff has something to
  // show.
  execFileSync('git', ['init', '--quiet', folder])
  const { page } = await openApp({ home, folder, settings: { openToHomeOnLaunch: false } })
  await page.getByText(/Vell running/).waitFor()
  await converse(page, 'markdown')

  const faults: string[] = []
  const look = async (view: string) => {
    const found = await accessibilityFaults(page)
    faults.push(...found.map((fault) => `${view}: ${fault}`))
  }
  for (const [view, name] of Object.entries(VIEWS)) {
    // exact has no effect on a pattern, so /README\.md/ finds a button with more in its name than
    // the file.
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
    // Without this wait the next look could still find the overlay that is closing.
    await page.locator(shown).first().waitFor({ state: 'hidden' })
  }
  await converse(page, 'delegate the greeting')
  const subagents = page.getByRole('button', { name: 'Subagents', exact: true })
  await subagents.click()
  // The click waits for a button of this name, so the look comes after the subagents have
  // finished.
  await page.getByRole('button', { name: 'Finished 2' }).click()
  await look('subagents')
  await subagents.click()
  await page.getByRole('button', { name: 'New task' }).click()
  await page.getByRole('dialog').waitFor()
  await look('task launcher')
  await page.keyboard.press('Escape')
  // One agent brings many cases into a single look: a failed tool result, an error, and a result
  // with a boolean, a number, a null and a nested list.
  const history = [{ kind: 'toolResult', text: 'No', toolName: 'read', isError: true }]
  const result = { fine: true, parts: [{ name: 'one', size: 1, notes: null }] }
  const agents = [
    { id: 1, label: 'check', phase: 'Test', status: 'error', error: 'No', history, result },
  ]
  const pause = { status: 'paused', pauseReason: 'Waits', phases: ['Test'], currentPhase: 'Test' }
  writeRun(localRunFolder(folder), 'run', { ...pause, agents })
  // Each click leads one level deeper, from the list to the run to its agent, so the order
  // matters.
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
    // Wider than its line, the text must be cut somewhere; ending no further right than the line,
    // it is cut at its start. The one pixel allows for rounding.
    expect(text!.width).toBeGreaterThan(line!.width)
    expect(text!.right).toBeLessThanOrEqual(line!.right + 1)
  })

  // Panes in a low window scroll and don't cover each other.
  await page.setViewportSize({ width: 800, height: 400 })
  await page.keyboard.press('ControlOrMeta+Shift+u')
  // A trial click waits until the button could be clicked and then leaves it alone, so a pane on
  // top fails the test and nothing is committed.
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
    // The 400 by 300 pixels of the page stand for a window of 800 by 600 at that zoom.
    expect(x + width).toBeLessThan(400)
    expect(y + height).toBeLessThan(300)
  })
  await page.keyboard.press('ControlOrMeta+Shift+m')
  const models = (await page.locator('.model-list').boundingBox())!
  expect(models.x).toBeGreaterThanOrEqual(0)
  expect(models.x + models.width).toBeLessThanOrEqual(400)
  await page.keyboard.press('Escape')
  await page.locator('.project-picker > button').click()
  const isSeenToItsEnd = () =>
    page.locator('.project-picker-menu').evaluate((menu) => {
      const { x, bottom } = menu.getBoundingClientRect()
      // Tests a point just inside the lower left corner. If something covers it, another element
      // is found, and outside the window there is none; contains gives false for both.
      return menu.contains(document.elementFromPoint(x + 20, bottom - 5))
    })
  await eventually(async () => expect(await isSeenToItsEnd()).toBe(true))
  // Also when the message box grows above it.
  await page.addStyleTag({ content: '.composer-toolbar { padding-top: 3rem !important }' })
  await eventually(async () => expect(await isSeenToItsEnd()).toBe(true))
})
