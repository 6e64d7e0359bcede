import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { AgentEngineKind, VellStartOptions } from '../../../shared/types/agent'
import type { PermissionMode } from '../../../shared/types/permissions'
import type { AppSettings } from '../../../shared/types/settings'
import { isRecord } from '../../../shared/values'
import { getConfiguredEngineKind, resolveStartCli } from '../../agent/find/cli'
import { agentExtensionPath } from '../../agent/resources'
import type { VellRpcManager } from '../../agent/run/process-manager'
import { appLog } from '../../base/app-log'
import {
  check,
  isOptionalBoolean,
  isOptionalString,
  isOptionalStringArray,
  isString,
} from '../../base/arguments'
import {
  findLatestProjectSession,
  wouldContinueWrongSession,
} from '../../sessions/project-sessions'
import { engineForBoundSession } from '../../sessions/session-roots'
import { verdaneKeyEnv, verdaneKeyStore } from '../../settings/verdane/key-store'
import { teamEnv } from '../../teams/team-environment'
import { teamSettingsStore } from '../../teams/team-settings'
import { agentEnvironment } from './agent-environment'

const TEXT_FIELDS = ['cwd', 'model', 'provider', 'sessionPath', 'forkSessionPath'] as const

/** What the page may choose of a start; the rest is ours. */
export function validateStartOptions(value: unknown): VellStartOptions {
  if (value === undefined || value === null) return {}
  check(isRecord(value), 'Start options must be an object')
  const { noSession, continueSession, args, env } = value
  const options: VellStartOptions = {}
  for (const field of TEXT_FIELDS) {
    const text = value[field]
    check(isOptionalString(text), `${field} must be a string`)
    if (text !== undefined) options[field] = text
  }
  check(isOptionalBoolean(noSession), 'noSession must be a boolean')
  check(isOptionalBoolean(continueSession), 'continueSession must be a boolean')
  check(isOptionalStringArray(args), 'args must be a string array')
  check(env === undefined || isRecord(env), 'env must be an object')
  if (noSession) options.noSession = true
  if (continueSession !== undefined) options.continueSession = continueSession
  if (args) options.args = args
  if (env) {
    const texts = Object.entries(env).filter((entry): entry is [string, string] =>
      isString(entry[1]),
    )
    options.env = Object.fromEntries(texts)
  }
  return options
}

export function applyModelDefaults(
  options: VellStartOptions,
  settings: AppSettings,
): VellStartOptions {
  return {
    ...options,
    provider: options.provider ?? settings.defaultProvider ?? undefined,
    model: options.model ?? settings.defaultModel ?? undefined,
    defaultThinkingLevel:
      options.defaultThinkingLevel ?? settings.defaultThinkingLevel ?? undefined,
  }
}

/** A restart goes on with the model that the agent had, unless another model or engine is wanted. */
export function keepModel(
  options: VellStartOptions,
  agent: Pick<VellRpcManager, 'model' | 'getEngineKind'> | null,
): VellStartOptions {
  const engine = options.engine ?? getConfiguredEngineKind()
  const isOther = options.provider || options.model || engine !== agent?.getEngineKind()
  if (isOther || !agent?.model) return options
  return { ...options, provider: agent.model.provider, model: agent.model.id }
}

/** Continues the folder's last session, unless the start says which session it wants. */
export function applyResumePreference(
  options: VellStartOptions,
  settings: AppSettings,
): VellStartOptions {
  const { continueSession, sessionPath, forkSessionPath, noSession } = options
  const chosen = continueSession !== undefined || sessionPath || forkSessionPath || noSession
  return settings.resumeLastSession && !chosen ? { ...options, continueSession: true } : options
}

/** The engine that will run: where a session's own isn't installed, the configured one takes over. */
async function engineForStartOptions(options: VellStartOptions): Promise<AgentEngineKind> {
  const engine = options.engine ?? engineForBoundSession(options)
  return (await resolveStartCli({ engine })).kind
}

const READ_ONLY_TOOLS: Record<AgentEngineKind, string> = {
  vell: 'read,grep,find,ls',
  qor: 'read,grep,glob',
}

/** The tools that a mode limits the agent to; null allows all. */
const toolsForPermissionMode = (mode: PermissionMode, engine: AgentEngineKind): string | null =>
  mode === 'plan-readonly' ? READ_ONLY_TOOLS[engine] : null

const TOOL_SWITCHES = ['--no-tools', '-nt', '--no-builtin-tools', '-nbt']

export function removeToolArgs(args: string[]): string[] {
  const kept: string[] = []
  for (let i = 0; i < args.length; i++) {
    const arg = args[i]!
    if (arg === '--tools' || arg === '-t') i++
    else if (!/^(--tools|-t)=/.test(arg) && !TOOL_SWITCHES.includes(arg)) kept.push(arg)
  }
  return kept
}

const asksForApproval = (mode: PermissionMode) => mode === 'ask-edits' || mode === 'ask-commands'

/** Names the session to go on with where the agent itself would take the wrong one. */
async function nameSessionToContinue(options: VellStartOptions): Promise<VellStartOptions> {
  const { continueSession, cwd } = options
  if (!continueSession || !cwd) return options
  const engine = await engineForStartOptions(options)
  if (!(await wouldContinueWrongSession(engine, cwd))) return options
  const sessionPath = await findLatestProjectSession(engine, cwd)
  return { ...options, continueSession: false, ...(sessionPath && { sessionPath }) }
}

/** Adds the permission mode, our extensions and what they need to know. */
export async function applyPermissionModeToStartOptions(
  wanted: VellStartOptions,
  settings: AppSettings,
  extensionPath = agentExtensionPath,
): Promise<VellStartOptions> {
  const { permissionMode: mode } = settings
  const options = await nameSessionToContinue(wanted)
  const engine = await engineForStartOptions(options)
  const permissions = extensionPath('vell-desktop-permissions.ts')
  const nextSteps = extensionPath('vell-desktop-next-steps.ts')
  const askUser = extensionPath('vell-desktop-ask-user.ts')
  const team = extensionPath('vell-desktop-team.ts')
  const suggests = settings.suggestNextSteps && existsSync(nextSteps)
  const asksUser = settings.askUserQuestions && existsSync(askUser)

  let tools = toolsForPermissionMode(mode, engine)
  if (asksForApproval(mode) && !existsSync(permissions)) {
    appLog.error(
      'vell',
      'The permission extension is missing; the agent may only read',
      permissions,
    )
    tools = READ_ONLY_TOOLS[engine]
  }
  const args = tools === null ? [...(options.args ?? [])] : removeToolArgs(options.args ?? [])
  if (tools !== null) {
    const extra = [suggests && 'suggest_next_steps', asksUser && 'ask_user']
    args.push('--tools', [tools, ...extra].filter(Boolean).join(','))
  }
  if (existsSync(permissions)) args.push('-e', permissions)
  if (suggests) args.push('-e', nextSteps)
  if (asksUser) args.push('-e', askUser)
  if (existsSync(team)) args.push('-e', team)

  const localesDir = join(dirname(permissions), 'locales')
  const own = agentEnvironment({ mode, engine, cwd: options.cwd, localesDir, asksUser })
  const verdane = verdaneKeyEnv(await verdaneKeyStore.getSavedKey(), process.env)
  return {
    ...options,
    args,
    env: { ...options.env, ...own, ...verdane, ...teamEnv(teamSettingsStore.get()) },
  }
}

/** All that the settings say about a start. */
export function applySettings(
  options: VellStartOptions,
  settings: AppSettings,
): Promise<VellStartOptions> {
  const resumed = applyResumePreference(applyModelDefaults(options, settings), settings)
  return applyPermissionModeToStartOptions(resumed, settings)
}
