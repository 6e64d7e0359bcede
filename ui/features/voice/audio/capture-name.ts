/**
 * Gives the worklet's registration and the recorder's node one shared name.
 */
export const CAPTURE_PROCESSOR_NAME = 'vell-voice-capture'
