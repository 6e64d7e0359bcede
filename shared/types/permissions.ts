export type PermissionMode = 'plan-readonly' | 'ask-edits' | 'ask-commands' | 'trusted'

export type PermissionScope = 'global' | 'workspace'

export interface PermissionRule {
  action: 'allow' | 'deny'
  tool: string
  match?: string
}

export interface PermissionRulesFile {
  version: 1
  rules: PermissionRule[]
}

export interface WorkspaceRulesStatus {
  hasWorkspaceRules: boolean
  workspacePath: string | null
  acknowledged: boolean
  trusted: boolean
  hasAllowRules: boolean
}
