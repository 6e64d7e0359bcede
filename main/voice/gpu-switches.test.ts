import { expect, test } from 'vitest'
import { applyVoiceGpuSwitches, voiceGpuRestartRequired } from './gpu-switches'

const OWN = { 'enable-features': 'Own' }
const WITH_GPU = { 'enable-features': 'Own,Vulkan', 'enable-unsafe-webgpu': '' }
const UNDER_WAYLAND = { ...OWN, 'enable-unsafe-webgpu': '' }

test.each([
  ['linux', 'auto', {}, WITH_GPU, ['cpu']],
  ['linux', 'auto', { XDG_SESSION_TYPE: 'wayland' }, UNDER_WAYLAND, ['cpu']],
  ['linux', 'gpu', { WAYLAND_DISPLAY: 'wayland-0' }, UNDER_WAYLAND, ['cpu']],
  ['linux', 'cpu', {}, OWN, ['auto', 'gpu']],
  ['darwin', 'gpu', {}, OWN, []],
] as const)('the switches of a start on %s with %s and %j', (...row) => {
  const [platform, device, env, expected, needRestart] = row
  const switches: Record<string, string> = { ...OWN }
  applyVoiceGpuSwitches(
    {
      getSwitchValue: (name) => switches[name] ?? '',
      appendSwitch: (name, value = '') => Object.assign(switches, { [name]: value }),
    },
    platform,
    device,
    env,
  )
  expect(switches).toEqual(expected)
  const choices = ['auto', 'cpu', 'gpu'] as const
  expect(choices.filter((one) => voiceGpuRestartRequired(platform, one))).toEqual(needRestart)
})
