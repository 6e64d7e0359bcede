import './pickers.css'
import './team-selector.css'
import { Check, ChevronDown, LoaderCircle, Users } from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'
import type { TeamSquad, TeamStartErrorCode } from '../../../../shared/types/teams'
import { usePopover } from '../../../controls/use-popover'
import { formatIpcError } from '../../../failures'
import { type TextKey, type Translate, useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { shownTeam } from '../../../store/agent/teams'
import { useChatVisible } from '../../../store/views/visibility'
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
  const { doing, error, act } = useTeamActions(runtimeId, isOpen)
  const isVisible = useChatVisible()
  const failure = error ?? loadError
  const canStart = runtimeId !== null && isAgentRunning
  const warning = !runtimeId
    ? t('team.active.needSession')
    : !isAgentRunning && t('team.active.needRunningAgent')

  function show() {
    open()
    openings.current++
    void load()
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: a failure that nobody saw opens it once
  useEffect(() => {
    if (error && !isOpen && isVisible) show()
  }, [runtimeId, error, isVisible])

  async function choose(squadId: string | null) {
    // A team can be called off from the beginning on, before there is anything to see of it.
    if (squadId === null ? doing === 'stop' : doing) return
    if (!runtimeId) return close()
    const { teamActive } = window.vellDesktop
    const opening = openings.current
    const isDone = await act(runtimeId, squadId === null ? 'stop' : 'start', async () => {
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
        onClick={isOpen ? close : show}
      >
        {doing || team?.state === 'starting' ? <LoaderCircle className="spinning" /> : <Users />}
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
          <Choice isChosen={!team} isBusy={doing === 'stop'} onChoose={() => choose(null)}>
            {t('team.active.none')}
          </Choice>
          {squads?.map(({ id, name, members }) => (
            <Choice
              key={id}
              isChosen={team?.squadId === id}
              isBusy={doing !== null}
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
  doing: 'start' | 'stop' | null
  error: string | null
}

const IDLE: ActionState = { doing: null, error: null }

/** A start can take long, and another session be shown by its end: each keeps its own outcome. */
function useTeamActions(runtimeId: string | null, isShown: boolean) {
  const [states, setStates] = useState<Record<string, ActionState>>({})
  const replace = useCallback(
    (id: string, known: ActionState, next: ActionState) =>
      setStates((current) => (current[id] === known ? { ...current, [id]: next } : current)),
    [],
  )

  /** `action` answers why it was refused. True when it was not. */
  async function act(
    id: string,
    doing: ActionState['doing'],
    action: () => Promise<string | null>,
  ): Promise<boolean> {
    const begun = { doing, error: null }
    setStates((current) => ({ ...current, [id]: begun }))
    const error = await action().catch(formatIpcError)
    // What has become of a start that was called off is no news.
    replace(id, begun, { doing: null, error })
    return error === null
  }

  const state = (runtimeId && states[runtimeId]) || IDLE
  // What has been read need not be there again.
  useEffect(() => {
    if (isShown && runtimeId && state.error) return () => replace(runtimeId, state, IDLE)
  }, [isShown, runtimeId, state, replace])
  return { ...state, act }
}
