import '../../controls/page.css'
import './timeline.css'
import { Activity, Copy, GitFork, Trash2 } from 'lucide-react'
import { useEffect, useMemo } from 'react'
import { sessionPreview } from '../../../shared/prompts/session-preview'
import { MoreRows } from '../../controls/more-items'
import { formatIpcError, inBackground } from '../../failures'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { LineageTree } from './lineage-tree'
import { TimelineEntry } from './timeline-entry'

/** The latest prompts: those that anybody goes back to. */
const MAX_FORK_POINTS = 500

/** Where the session can be forked, how the sessions descend, and what the agent does. */
export function Timeline() {
  const { t } = useTranslation()
  return (
    <div className="page page-list timeline">
      <h1 className="visually-hidden">{t('sidebar.nav.timeline')}</h1>
      <Branches />
      <AgentLog />
    </div>
  )
}

function Branches() {
  const { t } = useTranslation()
  const forkPoints = useAppStore((state) => state.forkMessages)
  const lineage = useAppStore((state) => state.lineage)
  const currentPath = useAppStore((state) => state.sessionState?.sessionFile ?? null)
  const engine = useAppStore((state) => state.vellEngine)
  const { forkFrom, cloneBranch, openSessionItem, loadForkMessages, loadLineage, notifyFailure } =
    useAppStore.getState()
  const tellRefusal = (detail: string) => notifyFailure(t('store.messages.branchError', { detail }))

  // biome-ignore lint/correctness/useExhaustiveDependencies: a fork puts another session in front
  useEffect(() => {
    void loadForkMessages()
    void loadLineage()
  }, [currentPath, loadForkMessages, loadLineage])

  return (
    <section className="timeline-branches">
      <header className="page-heading">
        <GitFork />
        <h2>{t('timeline.branchesHeading')}</h2>
        {engine !== 'qor' && (
          <button
            type="button"
            title={t('timeline.cloneBranchTitle')}
            onClick={() => inBackground(cloneBranch())}
          >
            <Copy />
            {t('timeline.cloneBranchButton')}
          </button>
        )}
      </header>
      {forkPoints.length === 0 ? (
        <p className="muted">{t('timeline.noForkMessages')}</p>
      ) : (
        <ul className="timeline-fork-points">
          <MoreRows count={forkPoints.length - MAX_FORK_POINTS} />
          {forkPoints.slice(-MAX_FORK_POINTS).map(({ entryId, text }) => (
            <li key={entryId}>
              <span className="truncate">{sessionPreview(text)}</span>
              <button
                type="button"
                className="quiet on-hover"
                title={t('timeline.forkFromTitle')}
                onClick={() =>
                  void forkFrom(entryId, tellRefusal).catch((error) =>
                    tellRefusal(formatIpcError(error)),
                  )
                }
              >
                <GitFork />
                {t('timeline.forkButton')}
              </button>
            </li>
          ))}
        </ul>
      )}
      {lineage.length > 0 && (
        <>
          <hr />
          <h3>{t('timeline.sessionTreeHeading')}</h3>
          <ul className="timeline-tree">
            <LineageTree
              nodes={lineage}
              currentPath={currentPath}
              onOpen={({ path, cwd }) =>
                inBackground(openSessionItem({ path, projectPath: cwd ?? '' }))
              }
            />
          </ul>
        </>
      )}
    </section>
  )
}

function AgentLog() {
  const { t, language } = useTranslation()
  // Making one takes a millisecond, which hundreds of entries would each add.
  const clock = useMemo(
    () =>
      new Intl.DateTimeFormat(language, {
        hour: '2-digit',
        minute: '2-digit',
        second: '2-digit',
      }),
    [language],
  )
  const events = useAppStore((state) => state.timelineEvents)
  const clearTimeline = useAppStore((state) => state.clearTimeline)
  return (
    <>
      <header className="page-heading">
        <Activity />
        <h2>{t('timeline.heading')}</h2>
        <span className="badge">{events.length}</span>
        <button type="button" className="quiet" onClick={clearTimeline}>
          <Trash2 />
          {t('timeline.clearButton')}
        </button>
      </header>
      {events.length === 0 ? (
        <div className="timeline-empty">
          <Activity />
          <p>{t('timeline.emptyTitle')}</p>
          <p className="muted small">{t('timeline.emptyHint')}</p>
        </div>
      ) : (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll it
        <ol className="timeline-entries" tabIndex={0} aria-label={t('timeline.heading')}>
          {events.map((event) => (
            <TimelineEntry key={event.id} event={event} clock={clock} />
          ))}
        </ol>
      )}
    </>
  )
}
