import { agentEngineLabel, DEFAULT_AGENT_ENGINE_LABEL } from '../../../shared/agent/engine'
import { i18n } from '../../../shared/i18n'
import type { AgentEngineKind } from '../../../shared/types/agent'
import type { PermissionMode } from '../../../shared/types/permissions'
import { getGuiDataPath } from '../../base/data-dir'
import { getGlobalPermissionRulesPath } from '../../settings/permission-rules'
import { workspaceTrustStore } from '../../settings/workspace-trust'

export const PERMISSION_MODE_ENV = 'VELL_DESKTOP_PERMISSION_MODE'
export const ASK_USER_DIR_NAME = 'ask-user'
export const TEAM_ROSTER_DIR_NAME = 'team-active'
export const TEAM_CHAIN_REQUEST_DIR_NAME = 'team-chain-requests'

type Variables = Record<string, string>

interface AgentStart {
  mode: PermissionMode
  engine: AgentEngineKind
  cwd: string | undefined
  localesDir: string
  asksUser: boolean
}

/** What an agent and our extensions in it learn of the application. */
export function agentEnvironment({
  mode,
  engine,
  cwd,
  localesDir,
  asksUser,
}: AgentStart): Variables {
  return {
    [PERMISSION_MODE_ENV]: mode,
    VELL_DESKTOP_AGENT_LABEL: agentEngineLabel(engine) ?? DEFAULT_AGENT_ENGINE_LABEL,
    VELL_DESKTOP_LANGUAGE: i18n.language,
    VELL_DESKTOP_LOCALES_DIR: localesDir,
    VELL_DESKTOP_PERMISSION_RULES_PATH: getGlobalPermissionRulesPath(),
    ...(asksUser && { VELL_DESKTOP_ASK_USER_DIR: getGuiDataPath(ASK_USER_DIR_NAME) }),
    VELL_DESKTOP_TEAM_DIR: getGuiDataPath(TEAM_ROSTER_DIR_NAME),
    VELL_DESKTOP_TEAM_CHAIN_DIR: getGuiDataPath(TEAM_CHAIN_REQUEST_DIR_NAME),
    VELL_DESKTOP_WORKSPACE_TRUSTED: workspaceTrustStore.isTrusted(cwd) ? '1' : '0',
  }
}
