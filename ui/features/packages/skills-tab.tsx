import { Puzzle } from 'lucide-react'
import { memo } from 'react'
import type { SkillInfo } from '../../../shared/types/extensions'
import { shownLine } from '../../controls/shown-line'
import { useTranslation } from '../../i18n'
import { type SkillSource, SOURCE_LABEL_KEYS, skillsToDraw } from '../../model/skills/skill-sources'
import { SkillPlace } from '../skills/skill-place'
import { UndrawnSkills } from '../skills/undrawn-skills'

const SKILL_SOURCE_STYLE: Record<SkillSource, string> = {
  global: 'package-type',
  project: 'success',
  package: 'special',
  cli: 'warning',
}

export const SkillsTab = memo(function SkillsTab({ skills }: { skills: SkillInfo[] }) {
  const { t } = useTranslation()
  if (skills.length === 0) {
    return (
      <div className="packages-empty">
        <Puzzle />
        <strong>{t('skills.emptyTitle')}</strong>
        <span className="muted">{t('skills.emptyHint')}</span>
      </div>
    )
  }
  const drawn = skillsToDraw(skills)
  return (
    <>
      <ul className="packages-list">
        {drawn.map(({ name, description, path, source }) => (
          <li key={name} className="card package-row">
            <Puzzle className="package-icon" />
            <div>
              <span className="package-title">
                <strong className="truncate">{shownLine(name)}</strong>
                <span className={`badge ${SKILL_SOURCE_STYLE[source]}`}>
                  {t(SOURCE_LABEL_KEYS[source])}
                </span>
              </span>
              <span className="package-description">{shownLine(description)}</span>
              <SkillPlace path={path} />
            </div>
          </li>
        ))}
      </ul>
      <UndrawnSkills all={skills} drawn={drawn} />
    </>
  )
})
