/*
 * Shows the start view or the edit view, as the linkedTaskDialog state of the store says, and
 * nothing when that is null. The list of sets is loaded here once for both views, and again before
 * showNext moves on, so that the next view already knows a set that was just saved or deleted.
 */
import { useCallback, useEffect, useState } from 'react'
import type { RepoSet } from '../../../../shared/types/git'
import { DialogOverlay } from '../../../controls/dialog'
import { formatIpcError } from '../../../failures'
import { useAppStore } from '../../../store'
import type { LinkedTaskDialog as View } from '../../../store/workspaces/workspaces'
import { EditView } from './edit-view'
import { StartView } from './start-view'

/** Starts a task over several repositories, and keeps the sets of them. */
export function LinkedTaskDialog() {
  const view = useAppStore((state) => state.linkedTaskDialog)
  return view && <OpenDialog view={view} />
}

function OpenDialog({ view }: { view: View }) {
  const show = useAppStore((state) => state.setLinkedTaskDialog)
  // Null until a list has arrived, which is not the same as an empty list.
  const [sets, setSets] = useState<RepoSet[] | null>(null)
  const [loadError, setLoadError] = useState<string | null>(null)
  const close = useCallback(() => show(null), [show])

  const load = useCallback(async () => {
    try {
      setSets(await window.vellDesktop.repoSets.list())
      setLoadError(null)
    } catch (error) {
      // Sets loaded earlier stay in place when a later load fails.
      setLoadError(formatIpcError(error))
    }
  }, [])
  useEffect(() => void load(), [load])

  async function showNext(next: View): Promise<void> {
    await load()
    // The user may have closed it meanwhile.
    if (useAppStore.getState().linkedTaskDialog === view) show(next)
  }

  if (view.view === 'start') {
    return (
      <DialogOverlay onBackdrop={close}>
        <StartView
          sets={sets}
          loadError={loadError}
          initialSetId={view.setId}
          onEdit={(setId) => show({ view: 'edit', setId })}
          onClose={close}
        />
      </DialogOverlay>
    )
  }
  // Null for a new set, and also while the list is not there yet.
  const edited = sets?.find(({ id }) => id === view.setId) ?? null
  // Part of the key below: when loading ends, EditView is mounted anew and its state starts from
  // the loaded set. A failed load ends it as well.
  const isLoading = view.setId !== null && sets === null && loadError === null
  return (
    <DialogOverlay onBackdrop={close}>
      <EditView
        key={`${view.setId} ${isLoading}`}
        set={edited}
        loading={isLoading}
        onDone={showNext}
        onClose={close}
      />
    </DialogOverlay>
  )
}
