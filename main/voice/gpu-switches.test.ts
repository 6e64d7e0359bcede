import { expect, test } from 'vitest'
import { applyVoiceGpuSwitches, voiceGpuRestartRequired } from './gpu-switches'

const OWN = { 'enable-features': 'Own' }
const WITH_GPU = { 'enable-features': 'Own,Vulkan', 'enable-unsafe-webgpu': '' }

test.each([
  ['linux', 'auto', WITH_GPU, ['cpu']],
  ['linux', 'cpu', OWN, ['auto', 'gpu']],
  ['darwin', 'gpu', OWN, []],
] as const)('the switches of a start on %s with %s', (platform, device, expected, needRestart) => {
  const switches: Record<string, string> = { ...OWN }
  applyVoiceGpuSwitches(
    {
      getSwitchValue: (name) => switches[name] ?? '',
      appendSwitch: (name, value = '') => Object.assign(switches, { [name]: value }),
    },
    platform,
    device,
  )
  expect(switches).toEqual(expected)
  const choices = ['auto', 'cpu', 'gpu'] as const
  expect(choices.filter((one) => voiceGpuRestartRequired(platform, one))).toEqual(needRestart)
})
