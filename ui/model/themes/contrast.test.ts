/*
 * Measures in a real browser whether the texts of each built-in theme can be read on their
 * backgrounds. One page with the base styles serves all the themes; each test sets its theme's
 * variables on it, lets the browser compute the colours and works out contrast ratios. The test
 * fails with the list of pairs below 4.5, the WCAG minimum for normal text.
 */
import { readFileSync } from 'node:fs'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { canSandbox } from '../../../bin/sandbox.js'
import { BUILTIN_THEMES } from '../../../shared/themes/builtin-themes'
import { resolveThemeVars } from '../../../shared/themes/theme-vars'
import { findChromium } from '../../../shell/find-chromium.js'

const styles = readFileSync(new URL('../../base.css', import.meta.url), 'utf8')

const executablePath = findChromium()!
const browser = await chromium.launch({
  executablePath,
  chromiumSandbox: canSandbox(executablePath),
})
const page = await browser.newPage()
// The imports are cut out because a page set from a string has no address to load them from.
beforeAll(() => page.setContent(`<style>${styles.replace(/@import.*/g, '')}</style>`))
afterAll(() => browser.close())

/**
 * Each text variable is written in full, while the backgrounds lack their "--color-" prefix.
 */
const READ_ON: [string, string[]][] = [
  ['--color-primary', ['app', 'surface', 'card', 'elevated', 'accent-bg']],
  ['--color-secondary', ['app', 'surface']],
  ['--text-muted', ['app', 'surface', 'surface-hover', 'md-pre-bg']],
  ['--text-code', ['md-pre-bg']],
  ['--text-accent', ['app', 'surface', 'accent-bg']],
  ['--text-success', ['app', 'surface', 'success-bg']],
  ['--text-warning', ['app', 'surface', 'warning-bg']],
  ['--text-error', ['app', 'surface', 'error-bg']],
  ['--text-info', ['app', 'surface', 'info-bg']],
  ['--text-special', ['app', 'surface', 'special-bg']],
]

test.each(BUILTIN_THEMES)(
  'texts of the theme $id stand out from what is behind them',
  async (theme) => {
    // The function runs inside the page and can't see this module, so all it needs is passed as
    // data.
    const contrasts = await page.evaluate(
      ({ vars, kind, readOn }) => {
        const root = document.documentElement
        root.className = kind
        for (const [name, value] of Object.entries(vars)) root.style.setProperty(name, value)

        const canvas = new OffscreenCanvas(1, 1)
        const context = canvas.getContext('2d', { willReadFrequently: true })!
        const probe = document.body.appendChild(document.createElement('button'))
        // A canvas doesn't resolve style variables, so an element turns them into plain colours
        // first.
        const computed = (color: string) => {
          probe.style.color = color
          return getComputedStyle(probe).color
        }
        // Layers are painted over one another on a single pixel, which blends a translucent one
        // with what lies below.
        const luminance = (...layers: string[]) => {
          for (const layer of layers) {
            context.fillStyle = layer
            context.fillRect(0, 0, 1, 1)
          }
          const [r, g, b] = [...context.getImageData(0, 0, 1, 1).data].map((value) => {
            // Undoes the sRGB curve before weighting: a channel of 128 is 0.502 and becomes about
            // 0.216.
            const part = value / 255
            return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4
          })
          return 0.2126 * r! + 0.7152 * g! + 0.0722 * b!
        }
        // White on black gives 1.05 / 0.05 = 21, in either order.
        const contrast = (a: number, b: number) => (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05)

        const app = computed('var(--color-app)')
        const found = readOn.flatMap(([text, backgrounds]) =>
          backgrounds.map((background) => {
            // Measured before the text, which is then painted on the pixel this leaves, so a
            // translucent text blends with its own background.
            const behind = luminance(app, computed(`var(--color-${background})`))
            const ratio = contrast(luminance(computed(`var(${text})`)), behind)
            return [`${text} on ${background}`, ratio] as [string, number]
          }),
        )
        for (const className of ['primary', 'danger']) {
          // The inline colour left by the pairs above would win over that of the class.
          probe.removeAttribute('style')
          // Otherwise the computed style could be read halfway through a change of colour.
          probe.style.transition = 'none'
          probe.className = className
          const style = getComputedStyle(probe)
          const ratio = contrast(luminance(style.color), luminance(style.backgroundColor))
          found.push([`button.${className}`, ratio])
        }
        probe.remove()
        return found
      },
      { vars: resolveThemeVars(theme.file), kind: theme.file.kind, readOn: READ_ON },
    )
    // Negated so that NaN, which fails every comparison, counts as too faint.
    const faint = contrasts.filter(([, ratio]) => !(ratio >= 4.5))
    expect(faint.map(([pair, ratio]) => `${pair}: ${ratio.toFixed(2)}`)).toEqual([])
  },
)
