import './pickers.css'
import './team-selector.css'
import { Check, ChevronDown, LoaderCircle, Users } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { TeamSquad, TeamStartErrorCode } from '../../../../shared/types/teams'
import { usePopover } from '../../../controls/use-popover'
import { formatIpcError } from '../../../failures'
import { type TextKey, type Translate, useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { shownTeam } from '../../../store/agent/teams'
import { fitAbove } from '../popups/fit-above'

const START_ERRORS: Partial<Record<TeamStartErrorCode, TextKey>> = {
  runtimeMissing: 'team.active.error.runtimeMissing',
  sessionNotReady: 'team.active.error.sessionNotReady',
  workspaceMissing: 'team.active.error.workspaceMissing',
  teamWorkspaceMissing: 'team.active.error.teamWorkspaceMissing',
  teamsExtensionMissing: 'team.active.error.teamsExtensionMissing',
  squadMissing: 'team.active.error.squadMissing',
  rolesMissing: 'team.active.error.rolesMissing',
  busy: 'team.active.error.busy',
}

const startErrorText = (t: Translate, code: TeamStartErrorCode, detail = ''): string =>
  t(START_ERRORS[code] ?? 'team.active.error.startFailed', { message: detail })

/** Wakes a team for the shown session, or ends the one that runs. */
export function TeamSelector({ disabled }: { disabled: boolean }) {
  const { t } = useTranslation()
  const { root, isOpen, open, close } = usePopover()
  const openings = useRef(0)
  const runtimeId = useAppStore((state) => state.activeSessionRuntimeId)
  const isAgentRunning = useAppStore((state) => state.vellStatus === 'running')
  const team = useAppStore(shownTeam)
  const { squads, loadError, load } = useSquads()
  const { isBusy, error, act } = useTeamActions(runtimeId, isOpen)
  const failure = error ?? loadError
  const canStart = runtimeId !== null && isAgentRunning
  const warning = !runtimeId
    ? t('team.active.needSession')
    : !isAgentRunning && t('team.active.needRunningAgent')

  function toggle() {
    if (isOpen) return close()
    open()
    openings.current++
    void load()
  }

  async function choose(squadId: string | null) {
    if (isBusy) return
    if (!runtimeId || (!squadId && !team)) return close()
    const { teamActive } = window.vellDesktop
    const opening = openings.current
    const isDone = await act(runtimeId, async () => {
      if (squadId === null) {
        await teamActive.stop(runtimeId)
        return null
      }
      const result = await teamActive.start({ runtimeId, squadId })
      return result.ok ? null : startErrorText(t, result.code, result.detail)
    })
    // A menu that was opened again meanwhile is there for another choice.
    const isSameMenu = openings.current === opening
    if (isDone && isSameMenu && useAppStore.getState().activeSessionRuntimeId === runtimeId) close()
  }

  const title = team
    ? t('team.active.selectedTitle', {
        name: team.squadName,
        members: team.members.map(({ name }) => name).join(', '),
      })
    : t('team.active.selectorTitle')
  return (
    <div ref={root} className="composer-picker team-selector">
      <button
        type="button"
        className={`quiet${team ? ' team-selector-active' : ''}`}
        title={title}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        // Teammates outlive a leader that failed to restart, and are stopped from here.
        disabled={disabled && !team}
        onClick={toggle}
      >
        {isBusy || team?.state === 'starting' ? <LoaderCircle className="spinning" /> : <Users />}
        <span className="truncate composer-wide">
          {team ? team.squadName : t('team.active.none')}
        </span>
        <ChevronDown className="composer-picker-chevron" />
      </button>
      {/* A menu can't hold it. */}
      <span role="alert" className="visually-hidden">
        {isOpen && failure}
      </span>
      {isOpen && (
        <div
          ref={fitAbove}
          className="composer-picker-popup menu"
          role="menu"
          aria-label={t('team.active.menuTitle')}
        >
          <div className="composer-picker-heading">{t('team.active.menuTitle')}</div>
          <Choice isChosen={!team} isBusy={isBusy} onChoose={() => choose(null)}>
            {t('team.active.none')}
          </Choice>
          {squads?.map(({ id, name, members }) => (
            <Choice
              key={id}
              isChosen={team?.squadId === id}
              isBusy={isBusy}
              disabled={!canStart}
              count={members.length}
              onChoose={() => choose(id)}
            >
              {name || t('team.config.untitled')}
            </Choice>
          ))}
          {squads?.length === 0 && <p className="team-selector-note">{t('team.active.empty')}</p>}
          {warning && <p className="team-selector-note team-selector-warning">{warning}</p>}
          {failure && <p className="notice error small">{failure}</p>}
          <button
            type="button"
            role="menuitem"
            className="team-selector-configure"
            onClick={() => {
              const { setCurrentView, setTeamTab } = useAppStore.getState()
              setTeamTab('config')
              setCurrentView('team')
              close()
            }}
          >
            {t('team.active.configure')}
          </button>
        </div>
      )}
    </div>
  )
}

function Choice({
  isChosen,
  isBusy,
  disabled,
  count,
  onChoose,
  children,
}: {
  isChosen: boolean
  isBusy: boolean
  disabled?: boolean
  count?: number
  onChoose: () => void
  children: string
}) {
  return (
    <button
      type="button"
      role="menuitemradio"
      aria-checked={isChosen}
      // Not disabled while something is done: that would take the focus from whoever chose it.
      aria-disabled={isBusy}
      disabled={disabled}
      onClick={onChoose}
    >
      <span className="truncate">{children}</span>
      {isChosen && <Check />}
      {count !== undefined && <span className="badge">{count}</span>}
    </button>
  )
}

function useSquads() {
  const [squads, setSquads] = useState<TeamSquad[] | null>(null)
  const [loadError, setLoadError] = useState<string | null>(null)
  async function load() {
    try {
      setSquads((await window.vellDesktop.teamSquads.list()).squads)
      setLoadError(null)
    } catch (error) {
      setLoadError(formatIpcError(error))
    }
  }
  return { squads, loadError, load }
}

interface ActionState {
  isBusy: boolean
  error: string | null
}

/** A start can take long, and another session be shown by its end: each keeps its own outcome. */
function useTeamActions(runtimeId: string | null, isShown: boolean) {
  const [states, setStates] = useState<Record<string, ActionState>>({})
  const note = (id: string, state: ActionState) =>
    setStates((current) => ({ ...current, [id]: state }))

  /** `action` answers why it was refused. True when it was not. */
  async function act(id: string, action: () => Promise<string | null>): Promise<boolean> {
    note(id, { isBusy: true, error: null })
    const error = await action().catch(formatIpcError)
    note(id, { isBusy: false, error })
    return error === null
  }

  const { isBusy, error } = (runtimeId && states[runtimeId]) || { isBusy: false, error: null }
  // What has been read need not be there again.
  useEffect(() => {
    if (!isShown || !runtimeId || !error) return
    return () =>
      setStates((current) =>
        current[runtimeId]?.error === error
          ? { ...current, [runtimeId]: { isBusy: false, error: null } }
          : current,
      )
  }, [isShown, runtimeId, error])
  return { isBusy, error, act }
}
