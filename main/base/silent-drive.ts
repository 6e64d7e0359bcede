import { access, constants } from 'node:fs/promises'
import { t } from '../../shared/i18n'
import { askOnce } from './ask-once'
import { hasAppEnded } from './lifetime'

/** A disk that is asleep takes seconds to wake, and a busy one may too. */
const WAKE_MS = 10_000

/** The very right that a program needs to start there. */
const askEntry = askOnce((folder) =>
  access(folder, constants.X_OK).then(
    () => true,
    () => false,
  ),
)

/** Whether there is a folder that one may enter; undefined when its drive doesn't answer. */
export const canEnter = (folder: string): Promise<boolean | undefined> => askEntry(folder).inTime()

/**
 * To be awaited right before a program is started in a folder, or a synchronous call looks there:
 * this whole process stands still until the system has done it. Fails when the drive doesn't answer.
 */
export async function expectAnswer(folder: string): Promise<void> {
  if ((await askEntry(folder).inTime(WAKE_MS)) === undefined) {
    throw new Error(t('errors.workspace.folderSilent', { path: folder }))
  }
  if (hasAppEnded()) throw new Error('The application is quitting')
}

/** As `expectAnswer`, for what can wait until the drive is back. */
export async function untilAnswer(folder: string): Promise<void> {
  await askEntry(folder).answer
}
