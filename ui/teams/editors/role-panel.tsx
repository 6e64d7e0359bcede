import { useTranslation } from '../../i18n'

export function TeamRolesPanel() {
  const { t } = useTranslation()
  return <p className="muted">{t('team.roles.emptyHint')}</p>
}
