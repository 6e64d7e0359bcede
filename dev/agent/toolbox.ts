import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import type {
  AgentApi,
  AgentContext,
  Extension,
  ToolRequest,
} from '../../resources/agent-extensions/src/interface'
import type { AgentArguments } from './arguments'
import type { ToolOutcome } from './run'
import type { Engine } from './session-folder'
import { BUILT_IN_TOOLS, type Tool, type ToolContext } from './tools'

type Check = Parameters<AgentApi['beforeTool']>[0]

const DEVICE = 'xd://'

/**
 * The other engine reaches the tools of its extensions by writing to a device of their name:
 * what counts, for the checks too, is the tool behind it.
 */
function behindDevice(call: ToolRequest): ToolRequest {
  const { path, content } = call.input
  if (call.name !== 'write' || typeof path !== 'string' || !path.startsWith(DEVICE)) return call
  return { name: path.slice(DEVICE.length), input: JSON.parse(String(content)) }
}

const split = (list: string | undefined) =>
  (list ?? '').split(',').flatMap((name) => name.trim() || [])

/** The tools an agent may use, its own and those of its extensions, behind every check. */
export class Toolbox {
  private readonly tools = new Map<string, Tool>()
  private readonly checks: Check[] = []
  readonly works: Parameters<AgentApi['background']>[0][] = []
  private readonly instructions: Parameters<AgentApi['instruct']>[0][] = []

  private constructor(
    private readonly args: AgentArguments,
    engine: Engine,
  ) {
    if (args.noBuiltinTools) return
    for (const [name, tool] of Object.entries(BUILT_IN_TOOLS[engine])) this.tools.set(name, tool)
  }

  /** Fails when an extension can't be loaded: it may be the one that guards the others. */
  static async load(args: AgentArguments, engine: Engine): Promise<Toolbox> {
    const toolbox = new Toolbox(args, engine)
    for (const path of args.extensions) (await loadExtension(path))(toolbox.api())
    return toolbox
  }

  private api(): AgentApi {
    return {
      registerTool: (tool) => {
        this.tools.set(tool.name, async (input, context) => {
          return { text: await tool.run(input, context) }
        })
      },
      beforeTool: (check) => this.checks.push(check),
      instruct: (text) => this.instructions.push(text),
      background: (work) => this.works.push(work),
    }
  }

  has(name: string): boolean {
    const { tools, excludeTools, noTools } = this.args
    const listed = split(tools)
    const wanted = listed.filter((one) => !one.startsWith('-'))
    return (
      this.tools.has(name) &&
      !noTools &&
      !split(excludeTools).includes(name) &&
      !listed.includes(`-${name}`) &&
      (wanted.length === 0 || wanted.includes(name))
    )
  }

  instructionsFor(context: AgentContext): string {
    return this.instructions.flatMap((text) => text(context) ?? []).join('\n\n')
  }

  async run(asked: ToolRequest, context: ToolContext): Promise<ToolOutcome> {
    const call = behindDevice(asked)
    const tool = this.has(call.name) ? this.tools.get(call.name) : undefined
    if (!tool) throw new Error(`The tool "${call.name}" is not available`)
    for (const check of this.checks) {
      const refusal = await check(call, context)
      if (refusal !== undefined) return { text: refusal, isError: true }
    }
    context.signal.throwIfAborted()
    return tool(call.input, context)
  }
}

async function loadExtension(path: string): Promise<Extension> {
  // The files end in .ts for agents that read TypeScript; built, they hold plain JavaScript.
  const code = readFileSync(resolve(path), 'utf8')
  const module = await import(`data:text/javascript;base64,${Buffer.from(code).toString('base64')}`)
  if (typeof module.default !== 'function') throw new Error(`Not an extension: ${path}`)
  return module.default
}
