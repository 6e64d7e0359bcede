import type { ReactNode } from 'react'
import { TEAM_DESCRIPTION_MAX, TEAM_NAME_MAX } from '../../../../shared/teams/role-rules'
import { CopyButton } from '../../../controls/copy-button'
import { useTranslation } from '../../../i18n'
import { Field, Section } from './parts'
import type { EditorScope } from './use-draft-editor'

interface Described {
  id: string
  name: string
  description: string
}

/** What roles and squads both begin with. */
export function Basics({
  scope,
  title,
  draft: { id, name, description },
  update,
  children,
}: {
  scope: EditorScope
  title: string
  draft: Described
  update: (patch: Partial<Described>) => void
  children?: ReactNode
}) {
  const { t } = useTranslation()
  return (
    <Section title={title}>
      <Field
        label={t(`team.${scope}.idLabel`)}
        hint={t(`team.${scope}.idHint`)}
        beside={<CopyButton text={id} />}
      >
        <input type="text" className="mono" readOnly value={id} />
      </Field>
      <Field label={t(`team.${scope}.nameLabel`)}>
        <input
          type="text"
          maxLength={TEAM_NAME_MAX}
          spellCheck={false}
          placeholder={t(`team.${scope}.namePlaceholder`)}
          value={name}
          onChange={(event) => update({ name: event.target.value })}
        />
      </Field>
      <Field label={t(`team.${scope}.descriptionLabel`)}>
        <textarea
          rows={2}
          maxLength={TEAM_DESCRIPTION_MAX}
          placeholder={t(`team.${scope}.descriptionPlaceholder`)}
          value={description}
          onChange={(event) => update({ description: event.target.value })}
        />
      </Field>
      {children}
    </Section>
  )
}
