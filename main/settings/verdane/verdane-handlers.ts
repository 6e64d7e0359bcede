import type { VerdaneStatus } from '../../../shared/types/extensions'
import { appLog } from '../../base/app-log'
import { handle } from '../../base/handle'
import { VERDANE_API_KEY_ENV, verdaneKeyStore } from './key-store'
import { getVerdaneSkillStatus, installVerdaneSkill, removeVerdaneSkill } from './skill'

const buildStatus = async (): Promise<VerdaneStatus> => ({
  savedKey: (await verdaneKeyStore.getSavedKey()) !== null,
  environmentKey: Boolean(process.env[VERDANE_API_KEY_ENV]),
  skill: await getVerdaneSkillStatus(),
})

export function registerVerdaneHandlers(): void {
  handle('verdane:status', buildStatus)
  handle('verdane:save-key', async (key) =>
    (await verdaneKeyStore.save(key)) ? { ok: true, status: await buildStatus() } : { ok: false },
  )
  handle('verdane:clear-key', async () => {
    await verdaneKeyStore.clear()
    return buildStatus()
  })
  handle('verdane:install-skill', async () => {
    try {
      await installVerdaneSkill()
    } catch (error) {
      appLog.error('verdane', 'Skill install failed', error)
      throw error
    }
    return buildStatus()
  })
  handle('verdane:remove-skill', async () => {
    await removeVerdaneSkill()
    return buildStatus()
  })
}
