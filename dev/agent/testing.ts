import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildAgent } from './build'
import { type AgentScript, readLog } from './script'

export { type AgentScript, type LogEntry, readLog } from './script'

const BUILT = fileURLToPath(
  new URL('../../node_modules/.cache/practice-agent/cli.js', import.meta.url),
)
let built: Promise<void> | undefined

/** The freshly built agent of the engine "vell": a script for Node. */
export async function vellAgent(): Promise<string> {
  built ??= buildAgent(BUILT)
  await built
  return BUILT
}

/** The same agent as the executable "qor" in a folder of the test's own. */
export async function qorAgent(folder: string): Promise<string> {
  const script = readFileSync(await vellAgent(), 'utf8')
  const path = join(folder, 'qor')
  mkdirSync(folder, { recursive: true })
  writeFileSync(path, `#!${process.execPath}\n${script}`)
  chmodSync(path, 0o755)
  return path
}

/** What makes an agent follow a script and write down all that it is told. */
export function scriptEnv(script: AgentScript, logFile?: string): Record<string, string> {
  const env = { VELL_AGENT_SCRIPT: JSON.stringify(script) }
  return logFile ? { ...env, VELL_AGENT_LOG: logFile } : env
}

/** The commands that reached an agent, in order; with a type, only those. */
export function readCommands(logFile: string, type?: string): Record<string, unknown>[] {
  const commands = readLog(logFile).flatMap(({ command }) => (command ? [command] : []))
  return type ? commands.filter((command) => command.type === type) : commands
}
