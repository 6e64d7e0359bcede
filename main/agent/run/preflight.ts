import type { Translate } from '../../../shared/i18n'
import type { VellStartOptions } from '../../../shared/types/agent'
import { messageOf } from '../../../shared/values'
import { isFolder } from '../../base/exists'
import { describeVellStartFailure, resolveStartCli } from '../find/cli'

/** Why there is no point in spawning an agent, in the language asked for. */
export async function findStartObstacle({
  engine,
  cwd,
}: VellStartOptions): Promise<((translate: Translate) => string) | null> {
  try {
    const { failureReason } = await resolveStartCli({ engine })
    if (failureReason) return (translate) => describeVellStartFailure(failureReason, translate)
    if (!cwd || (await isFolder(cwd))) return null
    return (translate) => translate('errors.vell.cwdMissing', { cwd })
  } catch (error) {
    return () => messageOf(error)
  }
}
