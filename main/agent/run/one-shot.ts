import { t, tEnglish } from '../../../shared/i18n'
import type { AgentEngineKind, CliRunResult } from '../../../shared/types/agent'
import { messageOf } from '../../../shared/values'
import { isAppEnding } from '../../base/lifetime'
import { runProcess } from '../../base/run-process'
import {
  describeVellStartFailure,
  getVellCli,
  getVellCliForEngine,
  type VellCli,
  type VellStartFailure,
} from '../find/cli'
import { isOutOfCmdReach } from '../process/cmd-quoting'
import { guardGroup } from '../process/orphan-guard'
import { vellCommand } from './invocation'

const MAX_OUTPUT_BYTES = 1024 * 1024
/** Shorter than the time limit of the application's quit. */
const CHANGE_GRACE_MS = 3000

export interface VellCliOptions {
  /**
   * The command changes files, so long output doesn't kill it, and when it is stopped it gets time
   * to roll back.
   */
  isChange?: boolean
}

/** Qorvell has a different command for removing packages. */
const argsFor = (kind: AgentEngineKind, args: string[]) =>
  kind === 'qor' && args[0] === 'remove' ? ['plugin', 'uninstall', ...args.slice(1)] : args

async function runCli(
  cli: VellCli,
  args: string[],
  cwd: string,
  timeoutMs: number,
  isChange: boolean,
) {
  // Don't start the next step of a change that the quit has interrupted.
  if (isChange && isAppEnding()) throw new Error('The application is quitting')
  const command = vellCommand(cli, argsFor(cli.kind, args))
  const overflow = new AbortController()
  const written = { stdout: 0, stderr: 0 }
  const result = await runProcess(command.file, command.args, {
    ...command.options,
    cwd,
    timeoutMs,
    graceMs: isChange ? CHANGE_GRACE_MS : 0,
    // An orphaned install could collide with the next start's changes in the same folder.
    guard: isChange ? guardGroup : undefined,
    maxOutputBytes: MAX_OUTPUT_BYTES,
    signal: overflow.signal,
    onOutput(text, stream) {
      written[stream] += Buffer.byteLength(text)
      if (!isChange && written[stream] > MAX_OUTPUT_BYTES) overflow.abort()
    },
  })
  let problem = ''
  if (result.timedOut) {
    problem = t('errors.vell.commandTimedOut', { commandType: args.join(' '), timeoutMs })
  } else if (result.truncated && !isChange) problem = 'The output is larger than 1 MiB'
  else if (result.signal) problem = `Ended by ${result.signal}`
  else if (isChange && HALF_UNPACKED.test(result.stderr)) problem = t('errors.packages.diskFull')
  return { ...result, problem }
}

/** On a full disk npm only prints this warning and reports success. */
const HALF_UNPACKED = /TAR_ENTRY_ERROR ENOSPC/

/** Runs the agent's command line to completion. Failures are returned, never thrown. */
export async function runVellCli(
  args: string[],
  cwd: string,
  timeoutMs: number,
  engine?: AgentEngineKind,
  { isChange = false }: VellCliOptions = {},
): Promise<CliRunResult> {
  try {
    const cli = await (engine ? getVellCliForEngine(engine) : getVellCli())
    if (cli.failureReason) {
      return { success: false, output: describeVellStartFailure(cli.failureReason) }
    }
    // An option alone, such as `--version`, asks about the agent, whatever the folder.
    if (cli.needsShell && isOutOfCmdReach(cwd) && !args[0]?.startsWith('--')) {
      return failed(t('errors.vell.folderOutOfCmdReach', { cwd }))
    }
    const { code, stdout, stderr, problem } = await runCli(cli, args, cwd, timeoutMs, isChange)
    if (code === 0 && !problem) return { success: true, output: stdout + stderr }
    return failed(stdout, stderr, problem)
  } catch (error) {
    return failed(messageOf(error))
  }
}

function failed(...texts: string[]): CliRunResult {
  const output = texts.filter(Boolean).join('\n').trim()
  return { success: false, output: output || t('errors.vell.commandFailedFallback') }
}

/** A start failure for logs and reports, in English. */
export const reportVellStartFailure = (failure: VellStartFailure | null): string | null =>
  failure && describeVellStartFailure(failure, tEnglish)
