import { expect, test } from 'vitest'
import { HUB } from '../../main/voice/hub'
import { requiredVoiceModelFiles } from '../../main/voice/model-files'
import { getVoiceModel } from '../../shared/settings/voice-models'
import { messageOf } from '../../shared/values'
import { speechFile } from '../speech/hub'
import { noise, samplesOf, wavOf } from '../speech/sound'
import { openApp } from './app'
import { addSpeaker } from './speaker'

const WORDS = 'please fix the failing test in the settings module'
const ROOM = 0.002
const CLICK = noise(0.005, 0.1)
/** For a download of 80 MB, and for a busy machine that loads the model and listens. */
const PATIENCE = { timeout: 300_000 }

/** Why this machine can't have a model from the hub, or null. Asked without the application's help. */
async function refusalOf(id: string): Promise<string | null> {
  const { engine, repo } = getVoiceModel(id)!
  try {
    for (const file of requiredVoiceModelFiles(engine, 'int8')) {
      const url = `${HUB}/${repo}/resolve/main/${file}?download=true`
      const { ok, status, body } = await fetch(url, { signal: AbortSignal.timeout(30_000) })
      await body?.cancel()
      if (!ok) return `HTTP ${status}`
    }
    return null
  } catch (error) {
    return messageOf((error as Error).cause ?? error)
  }
}

/** They are downloaded from outside, which no test does unasked. */
const isWanted = process.env.VELL_PUBLISHED_MODELS === '1'

test.runIf(isWanted).for([
  ['moonshine-tiny', 'Moonshine Tiny'],
  ['whisper-base', 'Whisper Base'],
])(
  'the published %s hears a sentence, and no word in silence or a click',
  { timeout: 900_000 },
  async ([id, name]) => {
    expect(await refusalOf(id!), `Why ${HUB} does not serve ${name} here`).toBeNull()
    const { page } = await openApp({
      settings: { openToHomeOnLaunch: false },
      env: { VELL_SHELL_FAKE_MICROPHONE: speechFile('sentence.wav') },
    })
    const say = await addSpeaker(page)
    const button = (label: string) => page.getByRole('button', { name: label, exact: true })
    const row = page.getByRole('listitem', { name })
    await button('Set up voice dictation in Settings').click()
    await row.getByRole('button', { name: 'Install' }).click()
    await row.getByText('In use').waitFor(PATIENCE)
    await button('Chat').click()

    await button('Start voice dictation').click()
    await button('Stop and insert text').waitFor()
    const sentence = samplesOf('sentence.wav')
    await say(wavOf([noise(3, ROOM), sentence, noise(2, ROOM), CLICK, noise(10, ROOM)].flat()))
    // The long silence ends the dictation, however slow the machine is.
    await button('Start voice dictation').waitFor(PATIENCE)
    const text = await page.locator('.composer-text').inputValue()
    expect(text.toLowerCase().match(/\w+/g)?.join(' ')).toBe(WORDS)
  },
)
