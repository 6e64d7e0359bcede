import { existsSync } from 'node:fs'
import type { AppSettings } from '../../shared/types/settings'
import { detectVellInstallations, firstDetectedInstallation } from '../agent/cli'
import { appLog } from '../base/app-log'
import { getSettingsPath, saveAppSettings } from '../settings/app-settings'

/** On the first run, settles on the agent that is installed. Answers the settings to go on with. */
export async function adoptDetectedAgent(settings: AppSettings): Promise<AppSettings> {
  if (existsSync(getSettingsPath())) return settings
  const found = firstDetectedInstallation(await detectVellInstallations(true))
  if (!found) return settings
  // The folder of a copy of ours goes with its version; the search finds the one that is there.
  const vellExecutablePath = found.source === 'bundled' ? 'vell' : found.path
  const chosen = { vellExecutablePath, vellEngine: found.kind }
  try {
    await saveAppSettings(chosen)
    appLog.info('settings', `First run: using the detected ${found.kind} at ${found.path}`)
  } catch (error) {
    appLog.warn('settings', 'Could not save the auto-detected agent path', error)
  }
  return { ...settings, ...chosen }
}
