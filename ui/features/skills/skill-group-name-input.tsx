import { SKILL_GROUP_NAME_MAX_LENGTH } from '../../../shared/settings/app-settings'
import { NameField } from '../../controls/name-field'
import { useTranslation } from '../../i18n'

export function SkillGroupNameInput({
  initialName,
  onSubmit,
  onCancel,
}: {
  initialName: string
  onSubmit: (name: string) => void
  onCancel: () => void
}) {
  const { t } = useTranslation()
  return (
    <NameField
      name={initialName}
      placeholder={t('skills.groups.namePlaceholder')}
      maxLength={SKILL_GROUP_NAME_MAX_LENGTH}
      onSave={onSubmit}
      onCancel={onCancel}
    />
  )
}
