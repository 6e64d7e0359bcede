import { useTranslation } from '../i18n'

/** Stands for what is too much to be drawn. */
export function MoreItems({ count }: { count: number }) {
  const { t } = useTranslation()
  if (count <= 0) return null
  return <p className="more-items muted small">{t('workflows.result.moreItems', { count })}</p>
}
