import type { VellStartOptions } from '../../shared/types/agent'
import { escapeCmdSpawn, type Invocation } from './cmd-quoting'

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

export interface RunnableCli {
  script: string
  node: string
  /** Run `node` with the script as its first argument. */
  useNode: boolean
  /** The script is a Windows shim that only cmd.exe can run. */
  needsShell: boolean
}

/** Program and arguments of an agent run, quoted for cmd.exe when it goes through it. */
export function buildVellInvocation(cli: RunnableCli, args: string[]): Invocation {
  return cli.useNode
    ? escapeCmdSpawn(cli.needsShell, cli.node, [cli.script, ...args])
    : escapeCmdSpawn(cli.needsShell, cli.script, args)
}
