export const VOICE_MODEL_IDS = [
  'moonshine-base',
  'moonshine-tiny',
  'whisper-base',
  'whisper-small',
  'parakeet-v3',
  'parakeet-v2',
] as const
