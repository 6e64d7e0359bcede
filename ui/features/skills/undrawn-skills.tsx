import { useTranslation } from '../../i18n'

/** Says how many skills a list leaves out. */
export function UndrawnSkills({ all, drawn }: { all: unknown[]; drawn: unknown[] }) {
  const { t } = useTranslation()
  const count = all.length - drawn.length
  return count > 0 ? <p className="muted small">{t('common.moreCount', { count })}</p> : null
}
