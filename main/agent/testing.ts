/*
 * Runs the agent manager against real child processes that follow a script. `scriptedAgents`
 * registers the suite's hooks and returns a factory; each call makes a folder for script and log,
 * a manager that is listened to, and a cleanup that `afterEach` runs. `useCmdAgent` builds on the
 * executable override set in `beforeAll` and swaps it for one test. `machine` stands apart: it
 * starts nothing and answers probes from given data, through promises.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeAll, onTestFinished, vi } from 'vitest'
import {
  type AgentScript,
  type LogEntry,
  readCommands,
  readLog,
  vellAgent,
} from '../../dev/agent/testing'
import type { AgentEvent, VellStartOptions } from '../../shared/types/agent'
import { gone } from '../../test/processes'
import { GUI_DATA_ENV_VAR } from '../base/data-dir'
import { getVellCli, setVellExecutableOverride } from './find/cli'
import { RESOLUTION_DEPS, type ResolutionProbes } from './find/probes'
import { killRemainingTrees } from './process/process-tree'
import { VellRpcManager, type VellStartupTimeouts } from './run/process-manager'

export interface ScriptedManager {
  manager: VellRpcManager
  options: VellStartOptions
  /** All that the manager emitted, in order: a frame as it is, the rest as [name, payload]. */
  heard: unknown[]
  frames(): AgentEvent[]
  log(): LogEntry[]
  commands(): Record<string, unknown>[]
  start(): ReturnType<VellRpcManager['start']>
}

/**
 * Managers over real, scripted agent processes. After each test they are stopped, and the
 * test fails when one of their processes is left.
 */
export function scriptedAgents() {
  const cleanups: (() => Promise<void>)[] = []

  beforeAll(async () => {
    // Home and data folder point into a temporary folder, so that tests neither read nor change
    // the user's own files.
    const home = mkdtempSync(join(tmpdir(), 'agent-home-'))
    vi.stubEnv('HOME', home)
    vi.stubEnv(GUI_DATA_ENV_VAR, join(home, 'data'))
    for (const name of ['log', 'error'] as const) vi.spyOn(console, name).mockReturnValue()
    setVellExecutableOverride(await vellAgent(), 'vell')
    // Vitest runs a function returned from `beforeAll` once the suite's tests are over.
    return () => {
      vi.unstubAllEnvs()
      vi.restoreAllMocks()
      rmSync(home, { recursive: true, force: true })
    }
  })

  afterEach(async () => {
    // `splice(0)` empties the shared list before the first cleanup runs, so none is run again
    // after a later test.
    for (const cleanup of cleanups.splice(0)) await cleanup()
  })

  return (script: AgentScript = {}, timeouts?: VellStartupTimeouts): ScriptedManager => {
    const folder = mkdtempSync(join(tmpdir(), 'agent-'))
    const logFile = join(folder, 'log.jsonl')
    const manager = new VellRpcManager(timeouts)
    const scriptFile = join(folder, 'script.json')
    // The agent gets only the path of its script, through the environment, so the file has to be
    // written before `start`.
    writeFileSync(scriptFile, JSON.stringify(script))
    const env = { VELL_AGENT_SCRIPT: scriptFile, VELL_AGENT_LOG: logFile }
    const options = { cwd: folder, noSession: true, env }
    const log = () => readLog(logFile)
    const heard: unknown[] = []
    // Listeners are attached before the manager is handed out, so nothing from the start is
    // missed. Frames go in bare and the rest as arrays, which is how `frames` tells them apart.
    manager.on('event', (event) => heard.push(event))
    for (const name of ['status-change', 'startup-phase', 'parse-error', 'exit']) {
      manager.on(name, (payload) => heard.push([name, payload]))
    }
    // The order matters: stop the manager, kill what is left, and only then read the log for the
    // processes to wait for. The log lies in the folder, so that goes last.
    cleanups.push(async () => {
      manager.stop()
      await killRemainingTrees(500)
      for (const entry of log()) {
        await gone(entry.pid)
        // An agent may log children of its own; these have to be gone as well as the agent.
        if (entry.event === 'child') await gone(entry.child as number)
      }
      rmSync(folder, { recursive: true, force: true })
    })
    return {
      manager,
      options,
      heard,
      frames: () => heard.filter((item): item is AgentEvent => !Array.isArray(item)),
      log,
      commands: () => readCommands(logFile),
      start: () => manager.start(options),
    }
  }
}

/** Until the test ends, the configured agent is a `.cmd` file as on Windows, run by a stand-in of cmd.exe. */
export async function useCmdAgent(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'cmd-'))
  const { script } = await getVellCli()
  const put = (name: string, lines: string) => {
    // The shebang and the executable mode let the file be started directly under its Windows name.
    writeFileSync(join(folder, name), `#!/bin/sh\n${lines}\n`, { mode: 0o755 })
    return join(folder, name)
  }
  // Behind its switches it gets one line, in quotes.
  vi.stubEnv('ComSpec', put('cmd.exe', `eval "exec $(echo "$4" | sed 's/^"//; s/"$//')"`))
  RESOLUTION_DEPS.isWindows = true
  // `exec` replaces the shell, so the process that was started becomes the agent itself and no
  // shell stays in between.
  setVellExecutableOverride(put('vell.cmd', `exec '${process.execPath}' '${script}' "$@"`), 'vell')
  onTestFinished(() => {
    RESOLUTION_DEPS.isWindows = false
    setVellExecutableOverride(script, 'vell')
    rmSync(folder, { recursive: true })
  })
}

export interface Machine {
  files: string[]
  windows?: boolean
  env?: Record<string, string>
  /** Program name to what it prints. */
  outputs?: Record<string, string>
}

/** A made-up machine; its folders follow from its files. */
export function machine({ files, windows = false, env = {}, outputs = {} }: Machine) {
  const separator = windows ? '\\' : '/'
  const folders = new Set<string>()
  for (const file of files) {
    const parts = file.split(separator)
    // `C:\bin\x.exe` adds `C:` and `C:\bin`; the loop stops before the file name.
    for (let i = 1; i < parts.length; i++) folders.add(parts.slice(0, i).join(separator))
  }
  const asked: string[] = []
  const probes: ResolutionProbes = {
    isWindows: windows,
    env: windows ? { PATH: 'C:\\bin', ...env } : { HOME: '/home/me', PATH: '/bin', ...env },
    exists: async (path) => files.includes(path) || folders.has(path),
    isDirectory: async (path) => folders.has(path),
    // Names the direct children once each: with `/a/b/c` and `/a/b/d`, listing `/a` gives just
    // `b`. The added separator keeps `/ab/c` out of `/a`. An unknown folder gives an empty list,
    // not an error.
    listDir: async (path) => [
      ...new Set(
        [...files]
          .filter((file) => file.startsWith(path + separator))
          .map((file) => file.slice(path.length + 1).split(separator)[0]!),
      ),
    ],
    async capture(command) {
      asked.push(command)
      return outputs[command] ?? null
    },
    appInstallRoot: windows ? 'C:\\data\\vell-agent' : '/data/vell-agent',
  }
  return { probes, asked }
}
