import type { Page } from 'playwright-core'

declare const speaker: { say(wav: string): Promise<void> }

/**
 * Microphone and audio context each keep their own time, and when the machine stalls, the browser
 * tears holes into the sound between them. So where every word counts, the microphone is still
 * opened, but the sound is played within the recorder's context, which loses nothing.
 */
export async function addSpeaker(page: Page): Promise<(wav: Buffer) => Promise<void>> {
  await page.evaluate(() => {
    AudioContext.prototype.createMediaStreamSource = function (this: AudioContext) {
      const input = this.createGain()
      // Without a playing source the recorder would get no sound at all, not even silence.
      const silence = new ConstantSourceNode(this, { offset: 0 })
      silence.connect(input)
      silence.start()
      const say = async (wav: string) => {
        const bytes = Uint8Array.from(atob(wav), (char) => char.charCodeAt(0))
        const buffer = await this.decodeAudioData(bytes.buffer)
        const voice = new AudioBufferSourceNode(this, { buffer })
        voice.connect(input)
        voice.start()
      }
      Object.assign(window, { speaker: { say } })
      return input as never
    }
  })
  // As a list of numbers it would take seconds to reach the page.
  return (wav) => page.evaluate((bytes) => speaker.say(bytes), wav.toString('base64'))
}
