import './linked-tasks.css'
import type { LinkedRepoStatus } from '../../../../shared/types/git'
import { type Translate, useTranslation } from '../../../i18n'

function changeText({ exists, changedFiles }: LinkedRepoStatus, t: Translate): string {
  if (!exists) return t('repoSets.bar.missing')
  return changedFiles > 0
    ? t('repoSets.bar.changed', { count: changedFiles })
    : t('repoSets.bar.clean')
}

export function RepoChanges({ row }: { row: LinkedRepoStatus }) {
  const { t } = useTranslation()
  const tone = row.changedFiles > 0 ? 'repo-changed' : 'muted'
  return <span className={`small ${row.exists ? tone : 'repo-missing'}`}>{changeText(row, t)}</span>
}
