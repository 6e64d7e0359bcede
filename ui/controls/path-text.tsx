import { visibleName } from '../../shared/text/visible-text'

/** A path on one line. Cut at its start: the name is what tells files apart. */
export function PathText({
  path,
  className = '',
  title,
}: {
  path: string
  className?: string
  title?: string
}) {
  return (
    <span className={`truncate ${className}`} dir="rtl" title={title && visibleName(title)}>
      <bdi>{visibleName(path)}</bdi>
    </span>
  )
}
