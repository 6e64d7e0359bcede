import './subagent-progress.css'
import { Bot, ChevronDown, ChevronRight, LoaderCircle } from 'lucide-react'
import { type MouseEvent, useEffect, useMemo, useState } from 'react'
import { shownLine } from '../../../controls/shown-line'
import { useTranslation } from '../../../i18n'
import { stripSubagentTasks, summarizeSubagentTasks } from '../../../model/tasks/tasks'
import { useAppStore } from '../../../store'
import { SubagentTaskRows } from '../../subagents/subagent-task-row'
import { subagentStatusLines } from './subagent-status-lines'

const HIDE_DELAY_MS = 1200

const idsOf = (tasks: { id: string }[]) => new Set(tasks.map(({ id }) => id))

/** A cap on the composer while subagents work for the turn. */
export function SubagentProgress() {
  const { t } = useTranslation()
  const tasks = useAppStore((state) => state.subagentTasks)
  const statuses = useAppStore((state) => state.extensionStatuses)
  const isStreaming = useAppStore((state) => state.isStreaming)
  const [isExpanded, setExpanded] = useState(false)
  const [isVisible, setVisible] = useState(false)
  const [knownAtTurnStart, setKnown] = useState<ReadonlySet<string>>(new Set())
  const [wasStreaming, setWasStreaming] = useState(isStreaming)
  if (wasStreaming !== isStreaming) {
    setWasStreaming(isStreaming)
    if (isStreaming) setKnown(idsOf(tasks))
  }
  // Back in a session in mid-turn, the subagents of its earlier turns arrive after the start.
  const hasTasks = tasks.length > 0
  const [hadTasks, setHadTasks] = useState(hasTasks)
  if (hadTasks !== hasTasks) {
    setHadTasks(hasTasks)
    setKnown(idsOf(tasks.filter(({ status }) => status !== 'running')))
  }

  const shown = useMemo(
    () => stripSubagentTasks(tasks, knownAtTurnStart),
    [tasks, knownAtTurnStart],
  )
  const lines = useMemo(() => subagentStatusLines(statuses), [statuses])
  const { running, failed } = summarizeSubagentTasks(shown)
  const hasContent = running > 0 || (isStreaming && shown.length > 0) || lines.length > 0
  useEffect(() => {
    if (hasContent) {
      setVisible(true)
      return
    }
    const timer = setTimeout(() => {
      setVisible(false)
      setExpanded(false)
    }, HIDE_DELAY_MS)
    return () => clearTimeout(timer)
  }, [hasContent])

  const total = shown.length || lines.length
  if (!isVisible || total === 0) return null

  const summary =
    running > 0
      ? t('chat.subagentProgress.running', { count: running })
      : failed > 0
        ? t('chat.subagentProgress.finishedWithFailures', { count: total, failed })
        : t('chat.subagentProgress.done', { count: total })
  const head = (
    <>
      {running > 0 ? <LoaderCircle className="spinning" /> : <Bot />}
      <span className="truncate">{summary}</span>
    </>
  )
  const alone = (act: () => void) => (event: MouseEvent) => {
    event.preventDefault()
    event.stopPropagation()
    act()
  }

  return (
    <div className={`subagent-progress${running > 0 ? ' subagent-progress-running' : ''}`}>
      <div className="subagent-progress-head">
        <button
          type="button"
          className="quiet subagent-progress-summary"
          title={t('chat.subagentProgress.openPanel')}
          onClick={alone(() => void useAppStore.getState().setChatSidePanel('tasks'))}
        >
          {head}
        </button>
        <button
          type="button"
          className="icon"
          aria-expanded={isExpanded}
          aria-label={summary}
          onClick={alone(() => setExpanded(!isExpanded))}
        >
          {isExpanded ? <ChevronDown /> : <ChevronRight />}
        </button>
      </div>
      {isExpanded && (
        <div className="subagent-progress-rows">
          {shown.length > 0 ? (
            <SubagentTaskRows tasks={shown} />
          ) : (
            lines.map((line, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: two may read the same
              <div key={place} className="subagent-row mono" title={line}>
                <span className="truncate">{shownLine(line)}</span>
              </div>
            ))
          )}
        </div>
      )}
    </div>
  )
}
