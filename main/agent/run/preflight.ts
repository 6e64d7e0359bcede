import type { Translate } from '../../../shared/i18n'
import type { VellStartOptions } from '../../../shared/types/agent'
import { messageOf } from '../../../shared/values'
import { isFolder } from '../../base/exists'
import { expectAnswer } from '../../base/silent-drive'
import { describeVellStartFailure, resolveStartCli } from '../find/cli'
import { isOutOfCmdReach } from '../process/cmd-quoting'

/** Why the agent can't be started, in the requested language, if there is a known reason. */
export async function findStartObstacle({
  engine,
  cwd,
}: VellStartOptions): Promise<((translate: Translate) => string) | null> {
  try {
    const { failureReason, needsShell } = await resolveStartCli({ engine })
    if (failureReason) return (translate) => describeVellStartFailure(failureReason, translate)
    if (!cwd) return null
    if (needsShell && isOutOfCmdReach(cwd)) {
      return (translate) => translate('errors.vell.folderOutOfCmdReach', { cwd })
    }
    await expectAnswer(cwd)
    if (await isFolder(cwd)) return null
    return (translate) => translate('errors.vell.cwdMissing', { cwd })
  } catch (error) {
    return () => messageOf(error)
  }
}
