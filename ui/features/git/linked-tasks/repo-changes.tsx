/*
 * Tells the state of a linked repository in a few words, with a colour to match and the text of a
 * problem as its tooltip.
 */
import './linked-tasks.css'
import type { LinkedRepoStatus } from '../../../../shared/types/git'
import { type Translate, useTranslation } from '../../../i18n'

/**
 * The order matters: a missing folder goes before a problem, and a problem before the count, so 3
 * changed files in an unreadable repository are not mentioned.
 */
function changeText({ exists, problem, changedFiles }: LinkedRepoStatus, t: Translate): string {
  if (!exists) return t('repoSets.bar.missing')
  if (problem) return t(problem.isUntrusted ? 'repoSets.bar.untrusted' : 'repoSets.bar.unreadable')
  return changedFiles > 0
    ? t('repoSets.bar.changed', { count: changedFiles })
    : t('repoSets.bar.clean')
}

export function RepoChanges({ row }: { row: LinkedRepoStatus }) {
  const { t } = useTranslation()
  // Used only if the folder exists; a missing one has a class of its own.
  const tone = row.changedFiles > 0 || row.problem ? 'repo-changed' : 'muted'
  return (
    <span className={`small ${row.exists ? tone : 'repo-missing'}`} title={row.problem?.text}>
      {changeText(row, t)}
    </span>
  )
}
