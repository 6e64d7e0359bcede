import { releasesShortcut } from '../shortcuts'
import { useAppStore } from '../store'
import { settingOf } from '../store/settings/setting'

/** The push-to-talk keys went down or up, or the key that works in every application was pressed. */
export type VoiceShortcutCommand = 'hold' | 'release' | 'toggle'

const listeners = new Set<(command: VoiceShortcutCommand) => void>()
let heldBinding: string | null = null

export function onVoiceShortcut(listener: (command: VoiceShortcutCommand) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function emitVoiceShortcut(command: VoiceShortcutCommand): void {
  for (const listener of [...listeners]) listener(command)
}

export function holdPushToTalk(): void {
  heldBinding = settingOf(useAppStore.getState(), 'shortcuts').pushToTalk
  emitVoiceShortcut('hold')
}

export function releasePushToTalk(): void {
  if (heldBinding === null) return
  heldBinding = null
  emitVoiceShortcut('release')
}

/** The first key of the combination that is let go ends it, wherever the focus is by then. */
export function handleAppShortcutRelease(event: Pick<KeyboardEvent, 'code' | 'key'>): void {
  if (releasesShortcut(event, heldBinding, window.vellDesktop.system.platform)) releasePushToTalk()
}
