import { readFileSync } from 'node:fs'
import type { CommandLine } from 'electron'
import { isVoiceDevice } from '../../shared/settings/voice-models'
import type { VoiceDevice } from '../../shared/types/settings'
import { parseRecord } from '../../shared/values'

let startedWithSwitches = false

/** Only on Linux is the graphics card closed to pages by default. */
const needsLinuxGpuSwitches = (platform: NodeJS.Platform, device: VoiceDevice): boolean =>
  platform === 'linux' && device !== 'cpu'

/** For the moment before the shell is ready, when nothing can be awaited. */
export function readVoiceDeviceSync(settingsPath: string): VoiceDevice {
  try {
    const device = parseRecord(readFileSync(settingsPath, 'utf8'))?.voiceDevice
    return isVoiceDevice(device) ? device : 'auto'
  } catch {
    return 'auto'
  }
}

export function applyVoiceGpuSwitches(
  commandLine: Pick<CommandLine, 'appendSwitch' | 'getSwitchValue'>,
  platform: NodeJS.Platform,
  device: VoiceDevice,
  env: NodeJS.ProcessEnv = process.env,
): void {
  startedWithSwitches = needsLinuxGpuSwitches(platform, device)
  if (!startedWithSwitches) return
  commandLine.appendSwitch('enable-unsafe-webgpu')
  // Chromium can't combine Vulkan with Wayland: it may then show no window.
  if (env.XDG_SESSION_TYPE === 'wayland' || env.WAYLAND_DISPLAY) return
  // A switch has one value, so the features named so far are repeated.
  const features = [commandLine.getSwitchValue('enable-features'), 'Vulkan']
  commandLine.appendSwitch('enable-features', features.filter(Boolean).join(','))
}

export const voiceGpuRestartRequired = (platform: NodeJS.Platform, device: VoiceDevice): boolean =>
  needsLinuxGpuSwitches(platform, device) !== startedWithSwitches
