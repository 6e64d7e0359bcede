import { cpSync, mkdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { breakOff, sendHalf, speechFile, startPracticeHub } from '../speech/hub'
import { createProject, openApp } from './app'
import { accessibilityFaults } from './axe'
import { addSpeaker } from './speaker'
import { tabTo } from './tab-to'

const SENTENCE = 'please repair login settings before sunday'
const DECODER = 'onnx/decoder_model_merged_quantized.onnx'
const WAV_HEADER_BYTES = 44
const PATIENCE = { timeout: 40_000 }

/** How often the microphone says the sentence: for most of the minute that a dictation may last. */
const REPEATS = 8

/** What the page was given by the microphone and has asked of its workers. */
declare const seen: { tracks: MediaStreamTrack[]; requests: number; mayAsk: Promise<void> }

async function openDictation({ installed = [] as string[], hearsMicrophone = false } = {}) {
  const { home, folder } = createProject()
  const wav = readFileSync(speechFile('say.wav'))
  const more = Array(REPEATS - 1).fill(wav.subarray(WAV_HEADER_BYTES))
  const sound = Buffer.concat([wav, ...more])
  sound.writeUInt32LE(sound.length - 8, 4)
  sound.writeUInt32LE(sound.length - WAV_HEADER_BYTES, WAV_HEADER_BYTES - 4)
  writeFileSync(join(home, 'say.wav'), sound)
  const models = join(home, 'data', 'speech-models')
  for (const id of installed) {
    cpSync(speechFile(id), join(models, id), { recursive: true })
    const manifest = { id, precision: 'int8', files: [] }
    writeFileSync(join(models, id, 'manifest.json'), JSON.stringify(manifest))
  }

  const hub = await startPracticeHub()
  const app = await openApp({
    home,
    folder,
    settings: { openToHomeOnLaunch: false, voiceModel: installed[0] ?? null },
    env: { ...hub.site.env, VELL_SHELL_FAKE_MICROPHONE: join(home, 'say.wav') },
  })
  const { page } = app
  const loaded: string[] = []
  page.context().on('request', (request) => loaded.push(request.url()))
  await page.evaluate(watchPage)
  const say = hearsMicrophone ? null : await addSpeaker(page)
  const box = page.locator('.composer-text')
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  return {
    app,
    page,
    hub,
    box,
    button,
    loaded,
    models,
    row: (name: string) => page.getByRole('listitem', { name }),
    reads: (text: string) => expect.poll(() => box.inputValue(), PATIENCE).toBe(text),
    /** Says the sentence into the running dictation. */
    async speak() {
      await button('Stop and insert text').waitFor()
      await say!(wav)
    },
    /** On a slow machine the silence may have ended it already. */
    async stop() {
      await button('Stop and insert text').evaluateAll(([stop]: HTMLElement[]) => stop?.click())
      await button('Start voice dictation').waitFor()
    },
  }
}

function watchPage(): void {
  Object.assign(window, { seen: { tracks: [], requests: 0, mayAsk: Promise.resolve() } })
  const { mediaDevices } = navigator
  const open = mediaDevices.getUserMedia.bind(mediaDevices)
  mediaDevices.getUserMedia = async (wanted) => {
    const stream = await open(wanted)
    seen.tracks.push(...stream.getTracks())
    return stream
  }
  const post = Worker.prototype.postMessage
  Worker.prototype.postMessage = function (this: Worker, ...message: [unknown, Transferable[]]) {
    seen.requests += 1
    void seen.mayAsk.then(() => post.apply(this, message as never))
  } as typeof post
}

const microphones = (page: Page) =>
  page.evaluate(() => seen.tracks.map(({ readyState }) => readyState))
const requests = (page: Page) => page.evaluate(() => seen.requests)

test('a model is installed and writes at the caret, also after a download that broke off', async () => {
  const { page, hub, box, button, loaded, row, reads, speak, stop } = await openDictation()
  const modelReads = () => loaded.filter((url) => url.includes('vell-voice')).length
  await box.fill('()')
  await box.press('ArrowLeft')
  await button('Set up voice dictation in Settings').click()
  await row('Whisper Base').getByRole('button', { name: 'Install' }).click()
  await row('Whisper Base').getByText('In use').waitFor()
  await button('Chat').click()
  expect(loaded.filter((url) => /worker|engine|wasm|vell-voice/.test(url))).toEqual([])
  expect(page.workers()).toEqual([])

  await button('Start voice dictation').click()
  await speak()
  await reads(`(${SENTENCE})`)
  await stop()
  expect(await requests(page)).toBe(1)
  expect(await microphones(page)).toEqual(['ended'])
  await page.keyboard.type('!')
  await reads(`(${SENTENCE}!)`)
  const firstReads = modelReads()
  expect(firstReads).toBeGreaterThan(0)

  hub.send('parakeet-v2', 'encoder-model.int8.onnx', breakOff)
  await button('Settings').first().click()
  await row('Parakeet V2').getByRole('button', { name: 'Install' }).click()
  await page.getByRole('alert').getByText('Failed to download encoder-model.int8.onnx').waitFor()
  await button('Chat').click()
  await box.fill('')
  await button('Start voice dictation').click()
  await speak()
  await reads(SENTENCE)
  await stop()
  expect(modelReads()).toBe(firstReads)

  hub.send('parakeet-v2', 'encoder-model.int8.onnx')
  await button('Settings').first().click()
  await row('Parakeet V2').getByRole('button', { name: 'Install' }).click()
  await row('Parakeet V2').getByText('In use').waitFor()
  await button('Chat').click()
  await box.fill('')
  await button('Start voice dictation').click()
  await speak()
  await reads(SENTENCE)
  await stop()
  expect(loaded.filter((url) => url.endsWith('parakeet-v2/encoder-model.int8.onnx'))).toHaveLength(
    1,
  )
  expect(page.workers()).toHaveLength(1)
  expect(loaded.filter((url) => !url.startsWith(new URL(page.url()).origin))).toEqual([])

  // When the graphics card is lost, the runtime never answers, and rejects what nobody waits for.
  const [worker] = page.workers()
  await worker!.evaluate('self.postMessage = () => {}')
  const asked = await requests(page)
  await button('Start voice dictation').click()
  await speak()
  await expect.poll(() => requests(page), PATIENCE).toBeGreaterThan(asked)
  await worker!.evaluate(`void setTimeout(() => Promise.reject(new Error('Device lost')))`)
  await expect
    .poll(() => button('Start voice dictation').getAttribute('title'), PATIENCE)
    .toMatch(/^Voice dictation failed: .*Device lost/)
  await box.fill('')
  await button('Start voice dictation').click()
  await speak()
  await reads(SENTENCE)
  await stop()

  await button('Settings').first().click()
  await row('Parakeet V2').getByRole('button', { name: 'Remove' }).click()
  await row('Parakeet V2').getByRole('button', { name: 'Install' }).waitFor()
  await button('Chat').click()
  await button('Set up voice dictation in Settings').waitFor()
}, 120_000)

test('while the keys are held the text grows at each pause, beside what is typed', async () => {
  const { app, page, box, button, reads, speak } = await openDictation({
    installed: ['parakeet-v2'],
  })
  await expect.poll(() => button('Start voice dictation').isEnabled()).toBe(true)
  const keys = ['ControlOrMeta', 'Shift', 'T']
  for (const key of keys) await page.keyboard.down(key)
  await speak()
  await reads(SENTENCE)
  await box.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(0, 0))
  await page.keyboard.insertText('Note: ')
  await speak()
  const both = `${SENTENCE} ${SENTENCE}`
  await reads(`Note: ${both}`)
  await page.keyboard.insertText('so ')
  await reads(`Note: so ${both}`)
  expect(await microphones(page)).toEqual(['live'])
  for (const key of keys) await page.keyboard.up(key)
  expect(await microphones(page)).toEqual(['ended'])
  await button('Start voice dictation').waitFor()

  // Sending ends a dictation, and so does another workspace.
  await button('Start voice dictation').click()
  await button('Stop and insert text').waitFor()
  await box.press('Enter')
  expect(await microphones(page)).toEqual(['ended', 'ended'])
  await reads('')
  await button('Start voice dictation').click()
  await button('Stop and insert text').waitFor()
  await box.fill('for the first project')
  mkdirSync(join(app.home, 'second'))
  await page.keyboard.press('ControlOrMeta+o')
  await app.choosePath(join(app.home, 'second'))
  await reads('')
  expect(await microphones(page)).toEqual(['ended', 'ended', 'ended'])
}, 120_000)

test('words that are still due when a prompt is sent come into the emptied box, and undo takes back just them', async () => {
  const { page, box, button, reads, speak } = await openDictation({ installed: ['parakeet-v2'] })
  const { keyboard } = page
  /** Leaves the last words due until the answer is called. */
  async function dictate() {
    await button('Start voice dictation').click()
    await page.evaluate(() => {
      seen.mayAsk = new Promise((resolve) => Object.assign(window, { answer: resolve }))
    })
    await speak()
    await expect.poll(() => requests(page), PATIENCE).toBeGreaterThan(asked)
    asked = await requests(page)
    await button('Stop and insert text').click()
    await button('Transcribing your voice').waitFor()
    return () => page.evaluate('answer()')
  }
  let asked = 0
  const undo = () => keyboard.press('ControlOrMeta+z')
  const redo = () => keyboard.press('ControlOrMeta+Shift+z')

  await box.focus()
  await keyboard.type('deleted')
  await keyboard.press('ControlOrMeta+a')
  await keyboard.press('Delete')
  await keyboard.type('Note:')
  await (await dictate())()
  await reads(`Note: ${SENTENCE}`)
  await keyboard.type('!')
  await undo()
  await reads(`Note: ${SENTENCE}`)
  await undo()
  await reads('Note:')
  await redo()
  await reads(`Note: ${SENTENCE}`)

  let answer = await dictate()
  await box.press('Enter')
  await reads('')
  await answer()
  await reads(SENTENCE)
  await page.getByRole('main').getByText(`Note: ${SENTENCE}`, { exact: true }).first().waitFor()
  await undo()
  await reads('')
  for (const press of [undo, undo, redo, redo]) await press()
  await reads(SENTENCE)

  // Nobody who writes elsewhere loses the keys.
  answer = await dictate()
  await page.getByRole('button', { name: 'Edit & resend' }).first().click()
  const other = page.getByRole('textbox', { name: 'Edit & resend' })
  await answer()
  await reads(`${SENTENCE} ${SENTENCE}`)
  await keyboard.type('?')
  expect(await other.inputValue()).toBe(`Note: ${SENTENCE}?`)
  await box.click()
  await undo()
  await reads(SENTENCE)
}, 120_000)

test('a damaged model is told at the button, and works again once it is whole', async () => {
  const { page, box, button, models, stop } = await openDictation({
    installed: ['whisper-base'],
    hearsMicrophone: true,
  })
  const decoder = join(models, 'whisper-base', DECODER)
  truncateSync(decoder, 900)
  await button('Start voice dictation').click()
  await page.getByRole('alert').getByText('Voice dictation failed').waitFor({ state: 'attached' })
  await stop()
  expect(await button('Start voice dictation').getAttribute('title')).toMatch(
    /^Voice dictation failed: .*protobuf/,
  )

  cpSync(speechFile('whisper-base', DECODER), decoder)
  await button('Start voice dictation').click()
  // These come through the microphone itself, so some may be torn.
  await expect.poll(() => box.inputValue(), PATIENCE).toMatch(/^\w+( \w+){2,}$/)
  await stop()
  expect(await button('Start voice dictation').getAttribute('title')).toBe('Start voice dictation')
}, 120_000)

test('the keys alone set up a model and dictate, and each state can be read', async () => {
  const { page, hub, box, button, row, reads, speak } = await openDictation()
  const { keyboard } = page
  const install = (name: string) => row(name).getByRole('button', { name: 'Install' })
  await page.getByText('Vell running').waitFor()
  await tabTo(button('Set up voice dictation in Settings'), 60)
  await keyboard.press('Enter')
  await page.getByRole('tab', { name: 'CPU' }).waitFor()
  await tabTo(page.getByRole('tab', { name: 'CPU' }), 2)
  await keyboard.press('Enter')
  await page.getByText('Runs on the processor').first().waitFor()
  await tabTo(install('Whisper Base'), 4)
  await keyboard.press('Enter')
  await row('Whisper Base').getByText('In use').waitFor()

  const halfSent = new Promise<ServerResponse>((resolve) => {
    hub.send('parakeet-v2', 'encoder-model.int8.onnx', (response, content) =>
      sendHalf(response, content, () => resolve(response)),
    )
  })
  await tabTo(install('Parakeet V2'), 6)
  await keyboard.press('Enter')
  const download = await halfSent
  await row('Parakeet V2').getByRole('progressbar').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  download.destroy()
  await page.getByRole('alert').getByText('Failed to download').waitFor()

  await button('Chat').press('Enter')
  await tabTo(button('Start voice dictation'), 60)
  expect(await accessibilityFaults(page)).toEqual([])
  await keyboard.press('Space')
  await speak()
  await reads(SENTENCE)
  expect(await box.evaluate((field) => field === document.activeElement)).toBe(true)
}, 240_000)
