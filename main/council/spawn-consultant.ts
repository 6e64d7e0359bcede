import type { ChildProcess } from 'node:child_process'
import { t } from '../../shared/i18n'
import type { CouncilMemberId } from '../../shared/types/settings'
import { messageOf } from '../../shared/values'
import { isOutOfCmdReach, toSpawnCommand } from '../agent/process/cmd-quoting'
import { expectChildren, followGroups } from '../agent/process/process-groups'
import { terminateTree } from '../agent/process/process-tree'
import { awakeTimeout } from '../base/awake-timeout'
import { endsWithApp, isAppEnding } from '../base/lifetime'
import { afterOutput } from '../base/processes'
import { expectAnswer } from '../base/silent-drive'
import { spawn } from '../base/spawn'
import { buildConsultantLaunch, type ConsultantCommand, installedConsultant } from './launch'
import { ConsultantOutput } from './output'

export interface ConsultantOutcome {
  ok: boolean
  /** The plan, as far as it came; after any failure but a time-out, the raw output. */
  output: string
  error?: string
  timedOut?: boolean
}

export type SpawnConsultant = (
  id: CouncilMemberId,
  prompt: string,
  cwd: string,
  timeoutMs: number,
  onChunk: (text: string) => void,
) => Promise<ConsultantOutcome>

const failed = (error: string, output = ''): ConsultantOutcome => ({ ok: false, output, error })

const QUITTING = failed('The application is quitting')

function startChild({ shell, env, ...invocation }: ConsultantCommand, cwd: string): ChildProcess {
  const { file, args, windowsVerbatimArguments } = toSpawnCommand(shell, invocation)
  const child = spawn(file, args, {
    cwd,
    env,
    windowsHide: true,
    windowsVerbatimArguments,
    // In a group of its own, so that all it starts can be ended with it.
    detached: process.platform !== 'win32',
  })
  followGroups(child)
  return child
}

function outcomeOfExit(output: ConsultantOutput, end: number | string | null): ConsultantOutcome {
  const { plan, failure, reason, stdout } = output
  if (end !== 0) return failed(reason || `exit code ${end}`, stdout)
  if (failure === null && plan.trim()) return { ok: true, output: plan }
  return failed(reason || t('errors.council.noPlan'), stdout)
}

/** Runs one member's program on a prompt. However the run ends, nothing that it started lives on. */
export const defaultSpawnConsultant: SpawnConsultant = async (
  id,
  prompt,
  cwd,
  timeoutMs,
  onChunk,
) => {
  const launch = buildConsultantLaunch(await installedConsultant(id))
  if ('error' in launch) return failed(launch.error)
  if (launch.shell && isOutOfCmdReach(cwd)) {
    return failed(t('errors.vell.folderOutOfCmdReach', { cwd }))
  }
  let child: ChildProcess
  try {
    await expectAnswer(cwd)
    // The round that follows one which the quit has ended.
    if (isAppEnding()) return QUITTING
    child = startChild(launch, cwd)
  } catch (error) {
    return failed(messageOf(error))
  }

  return new Promise((resolve) => {
    const output = new ConsultantOutput(id, { onChunk, onOtherLine: () => expectChildren(child) })
    let isSettled = false
    const settle = (outcome: ConsultantOutcome) => {
      if (isSettled) return
      isSettled = true
      cancelLimit()
      ended()
      terminateTree(child)
      resolve(outcome)
    }
    const cancelLimit = awakeTimeout(
      () => settle({ ok: false, output: output.plan, timedOut: true }),
      timeoutMs,
    )
    const ended = endsWithApp(`council member ${id}`, () => settle(QUITTING))

    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream]?.on('data', (bytes: Buffer) => {
        // Later text would run into that of the next round, or of the arbiter.
        if (!isSettled) output.take(stream, bytes)
      })
    }
    child.on('error', (error) => settle(failed(error.message, output.stdout)))
    child.once('exit', (code, signal) => {
      cancelLimit()
      afterOutput(child, () => {
        if (isSettled) return
        output.end()
        settle(outcomeOfExit(output, code ?? signal))
      })
    })
    // A program may end without reading its input.
    child.stdin?.on('error', () => {})
    child.stdin?.end(prompt)
  })
}
