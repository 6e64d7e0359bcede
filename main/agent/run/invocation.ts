import type { VellStartOptions } from '../../../shared/types/agent'
import type { VellCli } from '../find/cli'
import { escapeCmdSpawn, type Invocation, toSpawnCommand } from '../process/cmd-quoting'
import { buildVellRunEnv } from '../process/run-environment'

const MODE_FLAG = '--mode'
const RPC_MODE = 'rpc'
const NO_SESSION_FLAG = '--no-session'
const PROVIDER_FLAG = '--provider'
const MODEL_FLAG = '--model'
const THINKING_FLAG = '--thinking'
const FORK_FLAG = '--fork'
const SESSION_FLAG = '--session'
const CONTINUE_FLAG = '--continue'

/** The agent's arguments for a long-lived run that speaks the line protocol. */
export function buildVellArgs(options: VellStartOptions): string[] {
  const { provider, model, defaultThinkingLevel, sessionPath, forkSessionPath } = options
  const extra = options.args ?? []
  const continues = !!options.continueSession && !options.noSession
  const args = [MODE_FLAG, RPC_MODE]
  if (options.noSession) args.push(NO_SESSION_FLAG)
  if (provider) args.push(PROVIDER_FLAG, provider)
  if (model) args.push(MODEL_FLAG, model)

  // A session that is opened, forked or continued keeps its own thinking level.
  const isNewSession = !sessionPath && !forkSessionPath && !continues
  const setsThinking = extra.some(
    (arg) => arg === THINKING_FLAG || arg.startsWith(`${THINKING_FLAG}=`),
  )
  if (defaultThinkingLevel && isNewSession && !setsThinking) {
    args.push(THINKING_FLAG, defaultThinkingLevel)
  }

  if (forkSessionPath) args.push(FORK_FLAG, forkSessionPath)
  else if (sessionPath) args.push(SESSION_FLAG, sessionPath)
  else if (continues) args.push(CONTINUE_FLAG)
  return [...args, ...extra]
}

type RunnableCli = Pick<VellCli, 'script' | 'node' | 'useNode' | 'needsShell'>

/** Program and arguments of an agent run, quoted for cmd.exe when it goes through it. */
export function buildVellInvocation(cli: RunnableCli, args: string[]): Invocation {
  return cli.useNode
    ? escapeCmdSpawn(cli.needsShell, cli.node, [cli.script, ...args])
    : escapeCmdSpawn(cli.needsShell, cli.script, args)
}

/** How to run the agent's command line. */
export function vellCommand(
  cli: RunnableCli & Pick<VellCli, 'appAsNode'>,
  cliArgs: string[],
  baseEnv = process.env,
) {
  const invocation = buildVellInvocation(cli, cliArgs)
  const { file, args, windowsVerbatimArguments } = toSpawnCommand(cli.needsShell, invocation)
  const env = buildVellRunEnv(cli.needsShell, baseEnv, cli.appAsNode)
  return { file, args, options: { env, windowsVerbatimArguments } }
}
