import { memo, useMemo, useState } from 'react'
import type { SkillInfo } from '../../../shared/types/extensions'
import type { SkillGroup } from '../../../shared/types/settings'
import { useTranslation } from '../../i18n'
import { arrangeSkills } from '../../model/skills/arrange-skills'
import { SOURCE_LABEL_KEYS, SOURCE_ORDER } from '../../model/skills/skill-sources'
import { useAppStore } from '../../store'
import { SkillGroupSection } from './skill-group-section'
import { SkillRows, type SkillSelection } from './skill-rows'

export const SkillList = memo(function SkillList({
  skills,
  groups,
  query,
  ...selection
}: { skills: SkillInfo[]; groups: SkillGroup[]; query: string } & SkillSelection) {
  const { t } = useTranslation()
  const engine = useAppStore((state) => state.vellEngine)
  const [renamedId, setRenamedId] = useState<string | null>(null)
  const arranged = useMemo(() => arrangeSkills(skills, groups, query), [skills, groups, query])
  const isSearching = query.trim() !== ''

  if (skills.length === 0) {
    return (
      <p className="skills-message muted">
        {t(engine === 'qor' ? 'skills.emptyQor' : 'skills.emptyVell')}
      </p>
    )
  }
  const isNothingFound = arranged.groups.length === 0 && arranged.ungrouped.length === 0
  if (isSearching && isNothingFound) {
    return <p className="skills-message muted">{t('skills.groups.noMatches')}</p>
  }
  return (
    <>
      {arranged.groups.map(({ group, skills: own }) => (
        <SkillGroupSection
          key={group.id}
          group={group}
          skills={own}
          isExpanded={isSearching || !group.collapsed}
          isFirst={group === groups[0]}
          isLast={group === groups.at(-1)}
          isRenaming={group.id === renamedId}
          onRename={setRenamedId}
          {...selection}
        />
      ))}
      {SOURCE_ORDER.map((source) => {
        const own = arranged.ungrouped.filter((skill) => skill.source === source)
        if (own.length === 0) return null
        return (
          <section key={source} aria-label={t(SOURCE_LABEL_KEYS[source])}>
            <h2 className="skills-source muted">{t(SOURCE_LABEL_KEYS[source])}</h2>
            <SkillRows skills={own} {...selection} />
          </section>
        )
      })}
    </>
  )
})
