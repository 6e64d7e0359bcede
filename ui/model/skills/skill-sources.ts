import type { TextKey } from '../../../shared/i18n'
import type { SkillInfo } from '../../../shared/types/extensions'

/** One that the agent alone knows has no file, and its name stands behind this in place of a path. */
const RPC_SKILL_PATH_PREFIX = 'rpc:'

export const isRpcSkillPath = (path: string): boolean => path.startsWith(RPC_SKILL_PATH_PREFIX)

export type SkillSource = SkillInfo['source'] | 'cli'

export const SOURCE_ORDER: SkillSource[] = ['project', 'global', 'package', 'cli']

export const SOURCE_LABEL_KEYS: Record<SkillSource, TextKey> = {
  project: 'status.scope.project',
  global: 'status.scope.global',
  package: 'status.scope.package',
  cli: 'status.scope.cli',
}
