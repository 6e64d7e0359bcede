import { useTranslation } from '../i18n'

interface Props {
  count: number
  /** Draws more of them. */
  onShow?: () => void
}

/** Stands for what is too much to be drawn at once. */
export function MoreItems({ count, onShow }: Props) {
  const { t } = useTranslation()
  if (count <= 0) return null
  const text = t('workflows.result.moreItems', { count })
  return (
    <p className="more-items muted small">
      {onShow ? (
        <button type="button" className="link" onClick={onShow}>
          {text}
        </button>
      ) : (
        text
      )}
    </p>
  )
}

/** The same as a row of a list. */
export function MoreRows(props: Props) {
  if (props.count <= 0) return null
  return (
    <li>
      <MoreItems {...props} />
    </li>
  )
}

/** A select can neither be searched nor draw more, and the browser takes a second to lay out 10,000. */
export const MAX_OPTIONS = 3000

/** The same in a select. */
export function MoreOptions({ count }: { count: number }) {
  const { t } = useTranslation()
  if (count <= 0) return null
  return <option disabled>{t('workflows.result.moreItems', { count })}</option>
}
