import { memo } from 'react'
import type { SkillInfo } from '../../../shared/types/extensions'
import { shownLine } from '../../controls/shown-line'
import { skillsToDraw } from '../../model/skills/skill-sources'
import { UndrawnSkills } from './undrawn-skills'

export interface SkillSelection {
  /** Names differ; one file may be known by two, its own and the agent's. */
  selectedName: string | null
  onSelect: (name: string) => void
}

export function SkillRows({
  skills,
  selectedName,
  onSelect,
}: { skills: SkillInfo[] } & SkillSelection) {
  const drawn = skillsToDraw(skills)
  return (
    <>
      <ul>
        {drawn.map((skill) => (
          <li key={skill.name}>
            <SkillRow skill={skill} selected={skill.name === selectedName} onSelect={onSelect} />
          </li>
        ))}
      </ul>
      <UndrawnSkills all={skills} drawn={drawn} />
    </>
  )
}

const SkillRow = memo(function SkillRow({
  skill: { name, description },
  selected,
  onSelect,
}: {
  skill: SkillInfo
  selected: boolean
  onSelect: (name: string) => void
}) {
  return (
    <button
      type="button"
      className="quiet skill-row"
      aria-pressed={selected}
      onClick={() => onSelect(name)}
    >
      <span className="truncate">{shownLine(name)}</span>
      <span className="truncate muted small">{shownLine(description)}</span>
    </button>
  )
})
