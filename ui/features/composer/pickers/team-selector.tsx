import './pickers.css'
import './team-selector.css'
import { Check, ChevronDown, LoaderCircle, Users } from 'lucide-react'
import { useRef, useState } from 'react'
import type { TeamSquad } from '../../../../shared/types/teams'
import { usePopover } from '../../../controls/use-popover'
import { formatIpcError } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { shownTeamAction } from '../../../store/agent/team-actions'
import { shownTeam } from '../../../store/agent/teams'
import { fitAbove } from '../popups/fit-above'

/** Wakes a team for the shown session, or ends the one that runs. */
export function TeamSelector({ disabled }: { disabled: boolean }) {
  const { t } = useTranslation()
  const { root, isOpen, open, close, closeToComposer } = usePopover()
  const openings = useRef(0)
  const runtimeId = useAppStore((state) => state.activeSessionRuntimeId)
  const isAgentRunning = useAppStore((state) => state.vellStatus === 'running')
  const team = useAppStore(shownTeam)
  const { squads, loadError, load } = useSquads()
  const { doing } = useAppStore(shownTeamAction)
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
    // A team can be called off from the beginning on, before there is anything to see of it.
    if (squadId === null ? doing === 'stop' : doing) return
    if (!runtimeId) return close()
    const { startTeam, stopTeam } = useAppStore.getState()
    const opening = openings.current
    await (squadId === null ? stopTeam(runtimeId) : startTeam(runtimeId, squadId))
    // A menu that was opened again meanwhile is there for another choice.
    const isSameMenu = openings.current === opening
    if (isSameMenu && useAppStore.getState().activeSessionRuntimeId === runtimeId) closeToComposer()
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
        {doing || team?.state === 'starting' ? <LoaderCircle className="spinning" /> : <Users />}
        <span className="truncate composer-wide">
          {team ? team.squadName : t('team.active.none')}
        </span>
        <ChevronDown className="composer-picker-chevron" />
      </button>
      {/* A menu can't hold it. */}
      <span role="alert" className="visually-hidden">
        {isOpen && loadError}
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
          {loadError && <p className="notice error small">{loadError}</p>}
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
