import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults, RunOptions } from 'axe-core'
import type { Page } from 'playwright-core'
import { settled } from '../../dev/conversation'
import { BUILTIN_THEMES } from '../../shared/themes/builtin-themes'
import { resolveThemeVars } from '../../shared/themes/theme-vars'

declare const axe: { run(root: Node, options: RunOptions): Promise<AxeResults> }

const checker = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

async function violationsOf(page: Page, options: RunOptions = {}): Promise<string[]> {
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

/** Loads the checker, and stills what fades or turns, which would be looked at half-way. */
async function prepare(page: Page): Promise<void> {
  if (await page.evaluate(() => 'axe' in window)) return
  await page.addStyleTag({
    content: '*, ::before, ::after { animation: none !important; transition: none !important }',
  })
  await page.evaluate(checker)
}

/** What can't be read in the page as it stands. */
export async function unreadableTexts(page: Page): Promise<string[]> {
  await prepare(page)
  return violationsOf(page, { runOnly: ['color-contrast'] })
}

/**
 * What a screen reader or the keys would stumble over in the page as it stands, and what can't be
 * read in one of the built-in themes. The last theme stays on.
 */
export async function accessibilityFaults(page: Page): Promise<string[]> {
  await prepare(page)
  await settled(page)
  const found = await violationsOf(page)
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
    const unreadable = await violationsOf(page, { runOnly: ['color-contrast'] })
    found.push(...unreadable.map((fault) => `in ${id}, ${fault}`))
  }
  // Last, since a list closes when the focus leaves it.
  found.push(...(await cutRings(page)))
  return found
}
