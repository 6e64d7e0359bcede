import { isRpcSkillPath } from '../../../../shared/extensions/skill-names'
import type { SkillInfo } from '../../../../shared/types/extensions'
import { shownLine } from '../../../controls/shown-line'
import { useTranslation } from '../../../i18n'
import { SOURCE_LABEL_KEYS, skillsToDraw } from '../../../model/skills/skill-sources'
import { UndrawnSkills } from '../../skills/undrawn-skills'
import { type RolePart, Section, Warnings } from './parts'
import { toggled } from './role-draft'

/** The skills that this kind of teammate loads: the installed ones, and those it names besides. */
export function RoleSkills({
  role,
  update,
  skills,
  failure,
}: RolePart & {
  /** Null while the installed ones aren't known. */
  skills: SkillInfo[] | null
  failure: string | null
}) {
  const { t } = useTranslation()
  const others = role.skills.filter((path) => !skills?.some((skill) => skill.path === path))
  const drawable = new Set(skillsToDraw(skills ?? []))
  const drawn =
    skills?.filter((skill) => drawable.has(skill) || role.skills.includes(skill.path)) ?? []
  const choose = (path: string, isWanted: boolean) =>
    update({ skills: toggled(role.skills, path, isWanted) })
  return (
    <Section title={t('team.roles.skillsSection')}>
      <p className="muted small">{t('team.roles.skillsHint')}</p>
      {failure !== null && <Warnings texts={[failure]} />}
      {skills?.length || others.length ? (
        <div className="team-skills">
          {drawn.map(({ path, name, source }) => {
            const hasNoFile = isRpcSkillPath(path)
            return (
              <label
                key={path}
                className="team-check"
                title={hasNoFile ? t('team.roles.skillRpcOnly') : path}
              >
                <input
                  type="checkbox"
                  disabled={hasNoFile}
                  checked={role.skills.includes(path)}
                  onChange={({ target }) => choose(path, target.checked)}
                />
                <span className={hasNoFile ? 'truncate muted' : 'truncate'}>{shownLine(name)}</span>
                <span className="muted small">{t(SOURCE_LABEL_KEYS[source])}</span>
              </label>
            )
          })}
          {others.map((path) => (
            <label key={path} className="team-check tone warning" title={path}>
              <input type="checkbox" checked onChange={() => choose(path, false)} />
              <span className="truncate">{path.split(/[\\/]/).at(-2) ?? path}</span>
              {skills && <span className="small">{t('team.roles.skillNotInCatalog')}</span>}
            </label>
          ))}
          <UndrawnSkills all={skills ?? []} drawn={drawn} />
        </div>
      ) : (
        skills && <p className="muted">{t('team.roles.skillsEmpty')}</p>
      )}
    </Section>
  )
}
