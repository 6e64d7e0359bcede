import { useState } from 'react'
import type { CouncilRun } from '../../model/council'
import { useFrameState } from '../../store/frame-state'
import { shownWorkspaceId } from '../../store/prompts/composer'

/** Whether the member area opens or closes as a phase begins. A refusal's reason stands in it. */
const OPENS_WITH: Partial<Record<CouncilRun['phase'], boolean>> = {
  consulting: true,
  refused: true,
  'awaiting-approval': false,
}

/**
 * What a click on the header opens and closes: the member area in the council's own project, in the
 * others all that is below. There it stays closed until the user asks, and leaves their chats free.
 */
export function useFold(run: CouncilRun | null) {
  const shownId = useFrameState(shownWorkspaceId)
  const [areMembersOpen, setMembersOpen] = useState(true)
  const [openedIn, setOpenedIn] = useState<string>()
  const [knownPhase, setKnownPhase] = useState<CouncilRun['phase']>()
  const phase = run?.phase
  if (phase !== knownPhase) {
    setKnownPhase(phase)
    if (phase) setMembersOpen(OPENS_WITH[phase] ?? areMembersOpen)
    // Another council.
    if (!phase || phase === 'detecting') setOpenedIn(undefined)
  }

  if (run?.workspace.id === shownId) {
    const toggle = () => setMembersOpen(!areMembersOpen)
    return { isOpen: areMembersOpen, toggle, showsMembers: areMembersOpen, isHeaderOnly: false }
  }
  const isOpen = openedIn === shownId
  return {
    isOpen,
    toggle: () => setOpenedIn(isOpen ? undefined : shownId),
    showsMembers: phase !== 'awaiting-approval',
    isHeaderOnly: !isOpen,
  }
}
