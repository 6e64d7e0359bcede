import { effectiveTeamMemberTools, splitProviderModel } from '../../../../shared/teams/role-rules'
import type { AgentEngineKind } from '../../../../shared/types/agent'
import type { ConfiguredModel } from '../../../../shared/types/extensions'
import type { TeamRole } from '../../../../shared/types/teams'

export function createTeamRoleDraft(
  id: string,
  now: string,
  engine: AgentEngineKind = 'vell',
): TeamRole {
  return {
    version: 1,
    id,
    name: '',
    description: '',
    promptFile: 'prompt.md',
    skills: [],
    tools: effectiveTeamMemberTools(engine, [], 'readOnly'),
    model: null,
    thinking: null,
    contextMode: 'fresh',
    workspaceMode: 'shared',
    createdAt: now,
    updatedAt: now,
    ui: { showConfigFile: false },
  }
}

export const toggled = (list: string[], entry: string, isWanted: boolean): string[] =>
  isWanted ? [...list, entry] : list.filter((one) => one !== entry)

interface ModelGroup {
  /** Empty for a model that goes to whichever provider the leader has. */
  provider: string
  models: { id: string; value: string; isConfigured: boolean }[]
}

/** The configured models by provider, and the chosen one even when it isn't among them. */
export function modelGroups(
  configured: readonly ConfiguredModel[],
  chosen: string | null,
): ModelGroup[] {
  const groups = new Map<string, ModelGroup>()
  const groupOf = (provider: string) => {
    const group = groups.get(provider) ?? { provider, models: [] }
    groups.set(provider, group)
    return group
  }
  const modelValue = (provider: string, id: string) => (provider ? `${provider}/${id}` : id)
  for (const { provider, id } of configured) {
    groupOf(provider).models.push({ id, value: modelValue(provider, id), isConfigured: true })
  }
  if (chosen === null) return [...groups.values()]
  const split = splitProviderModel(chosen)
  const provider = split?.provider ?? ''
  const id = split?.model ?? chosen
  if (!configured.some((model) => model.provider === provider && model.id === id)) {
    groupOf(provider).models.unshift({ id, value: chosen, isConfigured: false })
  }
  return [...groups.values()]
}
