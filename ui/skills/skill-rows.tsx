import { memo } from 'react'
import type { SkillInfo } from '../../shared/types/extensions'

export interface SkillSelection {
  selectedPath: string | null
  onSelect: (path: string) => void
}

export function SkillRows({
  skills,
  selectedPath,
  onSelect,
}: { skills: SkillInfo[] } & SkillSelection) {
  return (
    <ul>
      {skills.map((skill) => (
        <li key={skill.path}>
          <SkillRow skill={skill} selected={skill.path === selectedPath} onSelect={onSelect} />
        </li>
      ))}
    </ul>
  )
}

const SkillRow = memo(function SkillRow({
  skill: { name, description, path },
  selected,
  onSelect,
}: {
  skill: SkillInfo
  selected: boolean
  onSelect: (path: string) => void
}) {
  return (
    <button
      type="button"
      className="quiet skill-row"
      aria-pressed={selected}
      onClick={() => onSelect(path)}
    >
      <span className="truncate">{name}</span>
      <span className="truncate muted small">{description}</span>
    </button>
  )
})
