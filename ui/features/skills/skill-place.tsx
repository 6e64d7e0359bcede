import { isRpcSkillPath } from '../../../shared/extensions/skill-names'
import { shownLine } from '../../controls/shown-line'
import { useTranslation } from '../../i18n'

/** Where a skill comes from: its file, or the plugin that reports it. */
export function SkillPlace({ path }: { path: string }) {
  const { t } = useTranslation()
  if (isRpcSkillPath(path)) {
    return <span className="muted small">{t('skills.providedByPlugin')}</span>
  }
  return (
    <span className="truncate muted small mono" title={path}>
      {shownLine(path)}
    </span>
  )
}
