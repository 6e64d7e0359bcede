import { CAPTURE_PROCESSOR_NAME } from './capture-name'

// Runs on the audio thread, whose globals TypeScript doesn't know.
declare const AudioWorkletProcessor: new () => { port: MessagePort }
declare function registerProcessor(name: string, processor: typeof AudioWorkletProcessor): void

class CaptureProcessor extends AudioWorkletProcessor {
  process(inputs: Float32Array[][]): boolean {
    // A copy, since the audio thread fills the same array again.
    const chunk = inputs[0]?.[0]?.slice()
    if (chunk) this.port.postMessage(chunk, [chunk.buffer])
    return true
  }
}

registerProcessor(CAPTURE_PROCESSOR_NAME, CaptureProcessor)
