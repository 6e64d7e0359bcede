import { dirname, resolve } from 'node:path'
import type { AgentApi, AgentContext, ToolRequest } from './interface'
import { decide, type Verdict } from './permission-decision'
import { readEffectiveRules, ruleFiles } from './permission-rule-files'
import { realTarget, type Subject, slashes, subjectOf } from './permission-subject'
import { promptText } from './texts'

const REFUSED = 'The user did not allow this. Ask how to go on, or find another way.'
const DENIED = 'The permission rules or the permission mode of the user forbid this.'
const NOBODY = 'This needs the consent of the user, and nobody is there to ask.'

/**
 * An agent that could write its own rules would need no consent for anything. The settings and
 * the list of trusted folders, which lie beside the global rules, are no different.
 */
function changesRules(tool: string, subject: Subject, cwd: string): boolean {
  if (subject.kind !== 'path' || !['edit', 'write'].includes(tool)) return false
  const place = (path: string) => slashes(realTarget(resolve(path)))
  const { global, workspace } = ruleFiles(cwd)
  const settingsFolder = global && dirname(place(global))
  return subject.allowForms
    .flat()
    .some((target) => target === place(workspace) || dirname(target) === settingsFolder)
}

function judge({ name, input }: ToolRequest, cwd: string): { verdict: Verdict; reason?: string } {
  const mode = process.env.VELL_DESKTOP_PERMISSION_MODE
  const subject = subjectOf(input, cwd)
  try {
    const verdict = decide(mode, readEffectiveRules(cwd), name, subject)
    const guarded = verdict === 'allow' && mode !== 'trusted' && changesRules(name, subject, cwd)
    return { verdict: guarded ? 'ask' : verdict }
  } catch (error) {
    // Nobody knows what the file was to forbid, so everything needs consent until it is mended.
    const verdict = mode === 'plan-readonly' ? decide(mode, [], name, subject) : 'ask'
    return { verdict: verdict === 'allow' ? 'ask' : verdict, reason: String(error) }
  }
}

async function check(call: ToolRequest, context: AgentContext): Promise<string | undefined> {
  const { verdict, reason } = judge(call, context.cwd)
  if (verdict === 'allow') return undefined
  if (verdict === 'deny') return DENIED
  if (!context.ui) return NOBODY
  const { title, message } = promptText(call.name, subjectOf(call.input, context.cwd))
  const body = reason ? `${message}\n\n${reason}` : message
  return (await context.ui.confirm(title, body)) ? undefined : REFUSED
}

/** Holds every tool call against the user's permission mode and rules. */
export default function permissions(agent: AgentApi): void {
  agent.beforeTool(check)
}
