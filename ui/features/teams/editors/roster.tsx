import { ArrowDown, ArrowUp, Plus, X } from 'lucide-react'
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { TEAM_MEMBER_PERMISSIONS } from '../../../../shared/teams/role-rules'
import { type RosterRow, rosterRows } from '../../../../shared/teams/spawn-plan'
import type { TeamRole, TeamSquadMember } from '../../../../shared/types/teams'
import { unlessDoubled } from '../../../controls/double-click'
import { IconButton } from '../../../controls/icon-button'
import { SelectField } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import { Choice, Section } from './parts'
import { withMoved } from './squad-draft'

const shortId = (id: string) => id.slice(0, 8)

/** Who joins, in which order, and what each may do. */
export function Roster({
  members,
  roles,
  onChange,
}: {
  members: TeamSquadMember[]
  roles: TeamRole[]
  onChange: (members: TeamSquadMember[]) => void
}) {
  const { t } = useTranslation()
  const [picked, setPicked] = useState('')
  const list = useRef<HTMLOListElement>(null)

  /** The focus goes along, so that the same key moves the same member on. */
  function move(from: number, to: number) {
    flushSync(() => onChange(withMoved(members, from, to)))
    const buttons = [...(list.current?.children[to]?.querySelectorAll('button') ?? [])]
    const [up, down] = buttons
    const [same, other] = to < from ? [up, down] : [down, up]
    ;(same?.disabled ? other : same)?.focus()
  }

  function add() {
    onChange([...members, { roleId: picked, permission: 'readOnly' }])
    setPicked('')
  }

  return (
    <Section title={t('team.config.rosterSection')}>
      <p className="muted small">{t('team.config.rosterHint')}</p>
      {members.length === 0 ? (
        <p className="team-empty muted">{t('team.config.rosterEmpty')}</p>
      ) : (
        <ol ref={list} className="team-roster">
          {rosterRows(members, roles).map((row, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a role may stand there twice
            <li key={at}>
              <span className="muted">{at + 1}</span>
              <MemberText row={row} />
              <Choice
                values={TEAM_MEMBER_PERMISSIONS}
                chosen={row.permission}
                text={(permission) => t(`team.config.permission.${permission}`)}
                label={t('team.config.memberPermissionTitle', {
                  name: row.joins?.role.name ?? row.roleId,
                })}
                onChoose={(permission) =>
                  onChange(members.with(at, { roleId: row.roleId, permission }))
                }
              />
              <span>
                <IconButton
                  title={t('team.config.moveUp')}
                  disabled={at === 0}
                  onClick={() => move(at, at - 1)}
                >
                  <ArrowUp />
                </IconButton>
                <IconButton
                  title={t('team.config.moveDown')}
                  disabled={at === members.length - 1}
                  onClick={() => move(at, at + 1)}
                >
                  <ArrowDown />
                </IconButton>
                <IconButton
                  title={t('team.config.removeRole')}
                  onClick={unlessDoubled(() => onChange(members.toSpliced(at, 1)))}
                >
                  <X />
                </IconButton>
              </span>
            </li>
          ))}
        </ol>
      )}
      <p className="muted small">{t('team.config.memberPermissionHint')}</p>
      {roles.length === 0 ? (
        <p className="muted">{t('team.config.rolesEmpty')}</p>
      ) : (
        <div className="team-line">
          <SelectField
            value={picked}
            label={t('team.config.addRolePlaceholder')}
            onChange={setPicked}
          >
            <option value="">{t('team.config.addRolePlaceholder')}</option>
            {roles.map(({ id, name }) => (
              <option key={id} value={id}>
                {name || shortId(id)}
              </option>
            ))}
          </SelectField>
          <button type="button" disabled={!picked} onClick={add}>
            <Plus />
            {t('team.config.addRoleAction')}
          </button>
        </div>
      )}
    </Section>
  )
}

function MemberText({ row: { roleId, joins } }: { row: RosterRow }) {
  const { t } = useTranslation()
  if (!joins) {
    return (
      <p className="tone warning">{t('team.config.unknownRole', { roleId: shortId(roleId) })}</p>
    )
  }
  const { role, name } = joins
  const { contextMode, workspaceMode, thinking, model } = role
  return (
    <div>
      <p className="team-member-name">
        <span className="truncate">{role.name}</span>
        <code className="muted truncate" title={t('team.config.teammateNameTitle')}>
          {name}
        </code>
      </p>
      <p className="muted small">
        {[
          t(`team.roles.context.${contextMode}`),
          t(`team.roles.workspace.${workspaceMode}`),
          ...(thinking ? [t(`team.roles.thinking.${thinking}`)] : []),
        ].join(' · ')}
        {model && (
          <>
            {' · '}
            <code>{model}</code>
          </>
        )}
      </p>
    </div>
  )
}
