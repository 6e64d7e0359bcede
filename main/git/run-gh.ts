import { t } from '../../shared/i18n'
import { type RunOptions, runProcess } from '../base/run-process'
import { nameWhatIsMissing } from './run-git'

const COMMAND_TIMEOUT_MS = 30_000
const COMMAND_LABEL_WORDS = 2

/** Runs the command line of GitHub. Answers what it printed, or fails with that. */
export async function runGh(
  args: string[],
  cwd: string,
  { timeoutMs = COMMAND_TIMEOUT_MS, input }: Pick<RunOptions, 'timeoutMs' | 'input'> = {},
): Promise<string> {
  const command = ['gh', ...args.slice(0, COMMAND_LABEL_WORDS)].join(' ')
  const { code, stdout, stderr, timedOut } = await runProcess('gh', args, {
    cwd,
    timeoutMs,
    input,
  }).catch(nameWhatIsMissing('GitHub CLI (gh)', cwd))
  if (timedOut) throw new Error(t('errors.git.subprocessTimedOut', { command }))
  const output = (stdout || stderr).trim()
  if (code === 0) return output
  throw new Error(
    output
      ? t('errors.git.commandFailedWithDetail', { command, detail: output })
      : t('errors.git.commandFailed', { command }),
  )
}
