import './trust-offer.css'
import { type ReactNode, useEffect, useState } from 'react'
import type { TrustRequest } from '../../../shared/types/git'
import { useAction } from '../../controls/use-action'
import { useTranslation } from '../../i18n'
import { oneAtATime } from '../../store/one-at-a-time'
import { refreshWorktreeViews, subscribeWorktreeRefresh } from './worktree-refresh'

/** Says what git would run in a folder, and lets the user allow it. */
export function TrustOffer({ folder, reason }: TrustRequest) {
  const { t } = useTranslation()
  const { isBusy, error, act } = useAction()
  const trust = () =>
    act(() =>
      window.vellDesktop.permissionRules
        .setWorkspaceTrust(true, folder)
        .finally(refreshWorktreeViews),
    )
  return (
    <div className="trust-offer notice warning small">
      <span role="status">{error ?? reason}</span>
      <button type="button" disabled={isBusy} onClick={trust}>
        {t('permissionRules.trustWorkspaceButton')}
      </button>
    </div>
  )
}

/**
 * For a view that could not read a workspace's changes: the offer where trust is what is missing,
 * and else the view's own words for the failure.
 */
export function TrustOfferOr({
  workspaceId,
  error,
  children,
}: {
  workspaceId: string | undefined
  error: string
  children: ReactNode
}) {
  const [request, setRequest] = useState<TrustRequest | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another error may have another cause
  useEffect(() => {
    if (!workspaceId) return
    let isWanted = true
    const ask = oneAtATime(async () => {
      const answer = await window.vellDesktop.git.trustRequest(workspaceId).catch(() => null)
      if (isWanted) setRequest(answer)
    })
    void ask()
    // Another repository of a linked task may come in front, and name the very same command.
    const unsubscribe = subscribeWorktreeRefresh(ask, false)
    return () => {
      isWanted = false
      unsubscribe()
    }
  }, [workspaceId, error])
  return request ? <TrustOffer {...request} /> : children
}
