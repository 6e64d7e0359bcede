import type { RepoShipResult, ShipResult } from '../../../../shared/types/git'
import type { Translate } from '../../../i18n'

export const failedRepoNames = ({ repos }: ShipResult): string[] =>
  repos.filter(({ outcome }) => outcome === 'failed').map(({ name }) => name)

/** What was tried again takes the place of what it came to before. */
export function mergeShipResults(previous: ShipResult, retry: ShipResult): ShipResult {
  const known = new Set(previous.repos.map(({ name }) => name))
  const latest = new Map(retry.repos.map((result) => [result.name, result]))
  return {
    repos: [
      ...previous.repos.map((result) => latest.get(result.name) ?? result),
      ...retry.repos.filter(({ name }) => !known.has(name)),
    ],
  }
}

export const outcomeText = (result: RepoShipResult, t: Translate): string =>
  result.outcome === 'failed'
    ? t('repoSets.ship.outcome.failed', { step: t(`repoSets.ship.step.${result.failedStep}`) })
    : t(`repoSets.ship.outcome.${result.outcome}`)
