import { useTranslation } from '../../i18n'

export function TeamSquadPanel() {
  const { t } = useTranslation()
  return <p className="muted">{t('team.config.emptyHint')}</p>
}
