import { existsSync } from 'node:fs'
import type { AppSettings } from '../../shared/types/settings'
import { getVellCli, getVellResolution } from '../agent/find/cli'
import { appLog } from '../base/app-log'
import { getSettingsPath, saveAppSettings } from '../settings/app-settings'

/** On the first run, settles on the agent that is installed. Answers the settings to go on with. */
export async function adoptDetectedAgent(settings: AppSettings): Promise<AppSettings> {
  if (existsSync(getSettingsPath())) return settings
  // The search for a start also asks who answers: another program may have an agent's short name.
  const { found, script, source } = await getVellResolution()
  if (!found) return settings
  const { kind } = await getVellCli()
  // The folder of a copy of ours goes with its version; the search finds the one that is there.
  const vellExecutablePath = source === 'bundled' ? 'vell' : script
  const chosen = { vellExecutablePath, vellEngine: kind }
  try {
    await saveAppSettings(chosen)
    appLog.info('settings', `First run: using the detected ${kind} at ${script}`)
  } catch (error) {
    appLog.warn('settings', 'Could not save the auto-detected agent path', error)
  }
  return { ...settings, ...chosen }
}
