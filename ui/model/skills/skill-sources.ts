import type { TextKey } from '../../../shared/i18n'
import type { SkillInfo } from '../../../shared/types/extensions'

export type SkillSource = SkillInfo['source'] | 'cli'

export const SOURCE_ORDER: SkillSource[] = ['project', 'global', 'package', 'cli']

export const SOURCE_LABEL_KEYS: Record<SkillSource, TextKey> = {
  project: 'status.scope.project',
  global: 'status.scope.global',
  package: 'status.scope.package',
  cli: 'status.scope.cli',
}

/** Each skill is a row to draw, and a project can bring thousands. */
const MAX_ROWS_OF_SOURCE = 1000

/** The first of each source, so that a project with too many hides none of the user's own. */
export function skillsToDraw(skills: SkillInfo[]): SkillInfo[] {
  const counts = new Map<SkillSource, number>()
  return skills.filter(({ source }) => {
    const count = (counts.get(source) ?? 0) + 1
    counts.set(source, count)
    return count <= MAX_ROWS_OF_SOURCE
  })
}
