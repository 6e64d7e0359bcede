import { inBackground } from '../../../failures'
import { CAPTURE_PROCESSOR_NAME } from './capture-name'
import captureWorkletUrl from './capture-worklet?worker&url'
import { Recording } from './recording'

/** The microphone, for one dictation. */
export class VoiceRecorder {
  private stream: MediaStream | null = null
  private context: AudioContext | null = null
  private source: MediaStreamAudioSourceNode | null = null
  private capture: AudioWorkletNode | null = null

  /** What it answers grows until the recorder is released, and can still be read then. */
  async start(): Promise<Recording> {
    try {
      // Nobody listens along, and with a larger buffer a busy machine drops less.
      this.context = new AudioContext({ latencyHint: 'playback' })
      await this.context.audioWorklet.addModule(captureWorkletUrl)
      this.capture = new AudioWorkletNode(this.context, CAPTURE_PROCESSOR_NAME, {
        numberOfInputs: 1,
        numberOfOutputs: 0,
        channelCount: 1,
        channelCountMode: 'explicit',
      })
      const recording = new Recording(this.context.sampleRate)
      this.capture.port.onmessage = ({ data }) => recording.append(data)
      // Last: what is said once the microphone is open must not wait for a file to load.
      this.stream = await navigator.mediaDevices.getUserMedia({ audio: true })
      this.source = this.context.createMediaStreamSource(this.stream)
      this.source.connect(this.capture)
      return recording
    } catch (error) {
      this.release()
      throw error
    }
  }

  release(): void {
    this.source?.disconnect()
    if (this.capture) this.capture.port.onmessage = null
    for (const track of this.stream?.getTracks() ?? []) track.stop()
    if (this.context) inBackground(this.context.close())
    this.stream = null
    this.context = null
    this.source = null
    this.capture = null
  }
}
