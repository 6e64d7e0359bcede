import { access, constants } from 'node:fs/promises'
import { setImmediate as afterReading, setTimeout as sleep } from 'node:timers/promises'
import { t } from '../../shared/i18n'

/** A drive that is asleep or out of reach may never answer, and each question keeps a thread. */
const PATIENCE_MS = 1000

async function outOfPatience(): Promise<undefined> {
  await sleep(PATIENCE_MS, undefined, { ref: false })
  // After a pause of ours the answer may be there, and is yet to be read.
  await afterReading()
}

interface Question<Answer> {
  answer: Promise<Answer>
  /** Undefined once it has been open for a second, for whoever asks then too. */
  inTime: Promise<Answer | undefined>
}

/** Puts a question about a path again only once the last has been answered. */
export function askOnce<Answer>(
  ask: (path: string) => Promise<Answer>,
): (path: string) => Question<Answer> {
  const open = new Map<string, Question<Answer>>()
  return (path) => {
    const known = open.get(path)
    if (known) return known
    const answer = ask(path).finally(() => open.delete(path))
    const question = { answer, inTime: Promise.race([answer, outOfPatience()]) }
    open.set(path, question)
    return question
  }
}

/** The very right that a program needs to start there. */
const askEntry = askOnce((folder) =>
  access(folder, constants.X_OK).then(
    () => true,
    () => false,
  ),
)

/** Whether there is a folder that one may enter; undefined when its drive doesn't answer. */
export const canEnter = (folder: string): Promise<boolean | undefined> => askEntry(folder).inTime

/**
 * To be awaited before a program is started in a folder, or a synchronous call looks there: this
 * whole process stands still until the system has done it. Fails when the drive doesn't answer.
 */
export async function expectAnswer(folder: string): Promise<void> {
  if ((await canEnter(folder)) !== undefined) return
  throw new Error(t('errors.workspace.folderSilent', { path: folder }))
}

/** As `expectAnswer`, for what can wait until the drive is back. */
export async function untilAnswer(folder: string): Promise<void> {
  await askEntry(folder).answer
}
