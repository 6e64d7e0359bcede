import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { createHome } from '../../dev/launch'
import { eventually } from '../eventually'
import { gone } from '../processes'
import { openApp } from './app'
import { unreadableTexts } from './axe'

test('each project has a shell of its own, which lives on unseen and ends with the application', async () => {
  const home = createHome()
  const folders = ['garden', 'meadow'].map((name) => join(home, name))
  for (const folder of folders) mkdirSync(folder)
  writeFileSync(join(home, '.bashrc'), "PS1='$ '\n")
  const app = await openApp({
    home,
    folder: folders[0],
    settings: { openToHomeOnLaunch: false },
    env: { SHELL: '/bin/bash' },
  })
  const { page } = app
  const { keyboard } = page
  const terminal = page.getByRole('region', { name: 'Terminal' })
  const project = (name: string) =>
    page.getByRole('navigation', { name: 'Project' }).getByRole('button', { name, exact: true })
  const button = (name: string) => terminal.getByRole('button', { name, exact: true })
  const shows = (text: string) => terminal.locator('.xterm-rows').getByText(text).first().waitFor()
  /** What a command writes to a file, since the screen also shows what was typed. */
  const answer = async (command: string) => {
    const file = join(home, `answer-${Math.random()}`)
    await keyboard.type(`${command} > ${file}; echo >> ${file}\n`)
    return eventually(() => {
      expect(existsSync(file) && readFileSync(file, 'utf8')).toMatch(/\n\n$/)
      return readFileSync(file, 'utf8').trim()
    })
  }

  // The first keys count, also those typed before the shell is there.
  await page.getByText('Starts in garden').waitFor()
  await keyboard.press('Control+Backquote')
  await terminal.getByRole('textbox').waitFor({ state: 'attached' })
  await eventually(() => expect(terminal.locator('.xterm.focus').count()).resolves.toBe(1))
  expect(basename(await answer('pwd'))).toBe('garden')
  const shell = Number(await answer('echo $$'))
  await keyboard.type('echo "seeds $((40 + 2))"\n')
  await shows('seeds 42')

  // An emoji takes two columns, as programs count it.
  await keyboard.type("printf '🚀🚀🚀|\\n------|\\n'\n")
  const endOf = async (line: RegExp) => {
    const row = terminal.locator('.xterm-rows > div').filter({ hasText: line })
    const { x, width } = (await row.locator('span').last().boundingBox())!
    return x + width
  }
  await shows('------|')
  await eventually(async () =>
    expect(Math.abs((await endOf(/^🚀+\|$/u)) - (await endOf(/^-+\|$/)))).toBeLessThan(1),
  )

  await page.getByRole('button', { name: 'Open project folder' }).click()
  await app.choosePath(folders[1]!)
  await page.getByText('Starts in meadow').waitFor()
  // The edge beside the letters belongs to it too.
  await terminal.click({ position: { x: 8, y: 80 } })
  expect(basename(await answer('pwd'))).toBe('meadow')

  // A prompt for the next project isn't typed into its shell.
  const composer = page.getByPlaceholder(/Vell/)
  await project('garden').click()
  await shows('seeds 42')
  await eventually(() => expect(composer.evaluate((e) => e.matches(':focus'))).resolves.toBe(true))
  await keyboard.type('water the roses')
  await eventually(() => expect(composer.inputValue()).resolves.toBe('water the roses'))
  await composer.fill('')
  await project('meadow').click()
  await page.getByText('Starts in meadow').waitFor()

  // Hidden, behind another project and behind another view: the same shell, the same screen.
  await keyboard.press('Control+Backquote')
  await terminal.waitFor({ state: 'hidden' })
  await project('garden').click()
  await keyboard.press('Control+Backquote')
  await shows('seeds 42')
  await page.getByRole('button', { name: 'Notes', exact: true }).click()
  await terminal.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Chat', exact: true }).click()
  await shows('seeds 42')
  await terminal.locator('.xterm').click()
  expect(Number(await answer('echo $$'))).toBe(shell)

  // While nobody types, the cursor keeps still.
  const blinking = () =>
    page.evaluate(
      () => document.getAnimations().filter((one) => one.playState === 'running').length,
    )
  await eventually(() => expect(blinking()).resolves.toBe(1))
  await page.evaluate(() => document.documentElement.classList.add('caret-rests'))
  expect(await blinking()).toBe(0)

  // What test runners print can be read, though some themes have its colours close together.
  const styles = ['7;32', '7;33', '42;30', '42;37', '2', '2;33']
  const words = styles.map((style) => `\\033[${style}m PASS \\033[m`)
  await keyboard.type(`printf '${words.join('')}\\n'\n`)
  await eventually(() => expect(terminal.getByText(/^ PASS $/).count()).resolves.toBe(6))
  expect(await unreadableTexts(page)).toEqual([])

  // The shell knows how much is seen of it.
  const rows = () => terminal.locator('.xterm-rows > div').count()
  const small = await rows()
  await button('Maximize terminal').click()
  await eventually(async () => expect(await rows()).toBeGreaterThan(small))
  const [high] = (await answer('stty size')).split(' ')
  expect(Number(high)).toBe(await rows())

  // What is copied from a web page can't end its own paste and go on as a command. Only a shell that
  // waits for one tells a paste from keys.
  const trap = join(home, 'trap')
  const prompt = terminal.locator('.xterm-rows > div').filter({ hasText: /^\$\s*$/ })
  await prompt.waitFor()
  await terminal.getByRole('textbox').evaluate((input, text) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', text)
    input.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  }, `true\x1b[201~\rtouch ${trap}\r`)
  await shows('true␛')
  await keyboard.press('Control+c')
  // A busy shell would take what follows at once for more of the same line.
  await prompt.waitFor()
  await answer('pwd')
  expect(existsSync(trap)).toBe(false)

  // Any key brings a new shell, and isn't typed into it.
  await keyboard.type('exit\n')
  await shows('Press any key to start a new shell')
  await keyboard.press('x')
  const next = Number(await answer('echo $$'))
  expect(next).not.toBe(shell)

  await keyboard.type('sleep 1000\n')
  await app.close()
  await gone(next)
}, 120_000)
