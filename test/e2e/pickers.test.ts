import { rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { type AgentScript, readCommands, readLog, scriptEnv } from '../../dev/agent/testing'
import { createHome } from '../../dev/launch'
import { eventually } from '../eventually'
import { createProject, openApp } from './app'

async function openChat(script: AgentScript = {}) {
  const { home, folder } = createProject()
  const log = join(home, 'agent.log')
  const { page } = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false },
    env: scriptEnv(script, log),
  })
  // Only a running agent has an effort to set.
  await page.getByRole('button', { name: 'Thinking effort' }).waitFor()
  await page.getByPlaceholder('Ask Vell anything').focus()
  return {
    page,
    keys: page.keyboard,
    told: (type: string) => readCommands(log, type),
    starts: () => readLog(log).filter(({ event }) => event === 'start'),
  }
}

test('a model and its effort are chosen with the keys, and come first the next time', async () => {
  const { page, keys, told } = await openChat()
  const models = page.getByRole('option')
  await keys.press('ControlOrMeta+Shift+M')
  await models.first().waitFor()
  expect(await models.first().textContent()).toContain('steady')
  await keys.type('practice slow')
  await eventually(async () => expect(await models.count()).toBe(1))
  await keys.press('ArrowRight')
  await page.getByText('Thinking effort: high').waitFor()
  await keys.press('Enter')

  await page.getByRole('button', { name: 'Select model' }).getByText('Practice (slow)').waitFor()
  await page.getByRole('button', { name: 'Thinking effort: high' }).waitFor()
  expect(told('set_model')).toMatchObject([{ provider: 'practice', modelId: 'slow' }])
  expect(told('set_thinking_level')).toMatchObject([{ level: 'high' }])

  const composer = page.getByPlaceholder('Ask Vell anything')
  await eventually(() =>
    expect(composer.evaluate((field) => field === document.activeElement)).resolves.toBe(true),
  )
  await keys.press('ControlOrMeta+Shift+M')
  await models.first().waitFor()
  expect(await models.first().textContent()).toContain('Practice (slow)')
  await keys.press('Escape')
  await models.first().waitFor({ state: 'detached' })
  await keys.type('back')
  expect(await composer.inputValue()).toBe('back')

  await page.getByRole('button', { name: 'Thinking effort: high' }).press('Enter')
  await keys.press('Escape')
  await page.getByRole('button', { name: 'Ask before edits' }).press('Enter')
  await page.setViewportSize({ width: 800, height: 600 })
  await page.evaluate(() => document.documentElement.style.setProperty('font-size', '20px'))
  const name = page.getByRole('button', { name: 'Select model' }).getByText('Practice (slow)')
  expect((await name.boundingBox())?.width).toBeGreaterThan(100)

  const field = page.locator('.composer-text')
  await field.fill('')
  const idle = await field.boundingBox()
  await field.fill('help')
  await field.press('Enter')
  await page.getByPlaceholder('Type to queue').waitFor()
  expect((await field.boundingBox())?.height).toBe(idle?.height)
})

test('what is typed goes where the user is, while the agent changes its model', async () => {
  const ready = join(createHome(), 'ready')
  onTestFinished(() => rmSync(dirname(ready), { recursive: true }))
  const { page, keys } = await openChat({
    on: { set_model: [[{ wait: { file: ready } }, { ordinary: true }]] },
  })
  await keys.press('ControlOrMeta+Shift+M')
  await page.getByRole('option', { name: 'Practice (slow)' }).waitFor()
  await keys.type('slow')
  await keys.press('Enter')
  await keys.type('go')
  await keys.press('ControlOrMeta+k')
  const search = page.getByRole('dialog').getByRole('combobox')
  await search.waitFor()
  await keys.type('mi')
  writeFileSync(ready, '')
  await page.getByRole('button', { name: 'Select model' }).getByText('Practice (slow)').waitFor()
  await keys.type('lk')
  expect(await search.inputValue()).toBe('milk')
  await keys.press('Escape')
  await search.waitFor({ state: 'detached' })
  await keys.type(' on')

  // What had the focus before is gone by the time the palette closes.
  await keys.press('ControlOrMeta+Shift+M')
  await page.getByRole('option').first().waitFor()
  await keys.press('ControlOrMeta+k')
  await search.waitFor()
  await keys.press('Escape')
  await search.waitFor({ state: 'detached' })
  await keys.type('!')
  expect(await page.getByPlaceholder('Ask Vell anything').inputValue()).toBe('go on!')
})

test('another permission mode stops a running turn only if the user agrees', async () => {
  const { page, keys, starts } = await openChat({
    on: { prompt: [[{ run: [{ say: 'Working on it.' }, { wait: 'forever' }] }]] },
  })
  await keys.type('go')
  await keys.press('Enter')
  await page.getByText('Working on it.').waitFor()
  const before = starts().length
  const savedMode = () =>
    page.evaluate(async () => (await window.vellDesktop.settings.getAll()).permissionMode)
  const choosePlan = async () => {
    await page.getByRole('button', { name: 'Ask before edits' }).press('Enter')
    await keys.press('ArrowDown')
    await keys.press('Enter')
    await page.getByRole('dialog', { name: 'Vell is still working' }).waitFor()
  }

  await choosePlan()
  await keys.press('Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Stop generating' }).waitFor()
  expect(await savedMode()).toBe('ask-edits')
  expect(starts()).toHaveLength(before)

  await choosePlan()
  await page.getByRole('button', { name: 'Change anyway' }).press('Enter')
  await page.getByRole('button', { name: 'Plan / Read-only' }).waitFor()
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  expect(await savedMode()).toBe('plan-readonly')
  await eventually(() => expect(starts()).toHaveLength(before + 1))
  expect(starts().at(-1)?.args).toContain('--tools')
})
