import './linked-tasks.css'
import { Ban, Check, X } from 'lucide-react'
import type { RepoShipResult, ShipResult } from '../../../../shared/types/git'
import { useTranslation } from '../../../i18n'
import { openExternal } from '../../../open-external'
import { outcomeText } from './ship-results'

const OUTCOME_ICONS = { shipped: Check, unchanged: Ban, missing: X, failed: X }

function OutcomeIcon({ outcome }: Pick<RepoShipResult, 'outcome'>) {
  const Icon = OUTCOME_ICONS[outcome]
  return <Icon className={`ship-${outcome}`} />
}

/** What had the focus is gone with the form. */
const takeFocus = (list: HTMLElement | null) => list?.focus()

export function ShipResults({ result }: { result: ShipResult }) {
  const { t } = useTranslation()
  return (
    <ul
      ref={takeFocus}
      className="ship-results"
      tabIndex={-1}
      aria-label={t('repoSets.ship.resultsLabel')}
    >
      {result.repos.map((repo) => {
        const { name, outcome, pullRequestUrl } = repo
        return (
          <li key={name}>
            <OutcomeIcon outcome={outcome} />
            <div>
              <strong>{name}</strong> <span className="muted">{outcomeText(repo, t)}</span>
              {repo.outcome === 'failed' && <p className="linked-error small">{repo.error}</p>}
            </div>
            {pullRequestUrl && (
              <button
                type="button"
                title={pullRequestUrl}
                onClick={() => openExternal(pullRequestUrl)}
              >
                {t('repoSets.bar.openPullRequest')}
              </button>
            )}
          </li>
        )
      })}
    </ul>
  )
}
