import { useTranslation } from '../i18n'

/** Stands for what is too much to be drawn. */
export function MoreItems({ count }: { count: number }) {
  const { t } = useTranslation()
  if (count <= 0) return null
  return <p className="more-items muted small">{t('workflows.result.moreItems', { count })}</p>
}

/** The same as a row of a list. */
export function MoreRows({ count }: { count: number }) {
  if (count <= 0) return null
  return (
    <li>
      <MoreItems count={count} />
    </li>
  )
}

/** The same in a select. */
export function MoreOptions({ count }: { count: number }) {
  const { t } = useTranslation()
  if (count <= 0) return null
  return <option disabled>{t('workflows.result.moreItems', { count })}</option>
}
