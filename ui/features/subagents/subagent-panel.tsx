import './subagent-panel.css'
import { ChevronRight, X } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import type { SubagentTask } from '../../../shared/types/workflows'
import { TranscriptNote, TranscriptPanel } from '../../chat/transcript/transcript'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { SubagentTaskRow } from './subagent-task-row'
import { SubagentTranscript } from './subagent-transcript'

/** The subagents of the shown session, or the work of the chosen one. */
export function SubagentPanel({ onClose }: { onClose: () => void }) {
  const selected = useAppStore(({ subagentTasks, selectedSubagentTaskId }) =>
    subagentTasks.find(({ id }) => id === selectedSubagentTaskId),
  )
  const panel = useRef<HTMLDivElement>(null)
  const hadFocus = panel.current?.contains(document.activeElement)
  // The button that leads from one to the other goes away with the focus.
  useLayoutEffect(() => {
    if (hadFocus && document.activeElement === document.body) {
      panel.current?.querySelector('button')?.focus()
    }
  })

  return (
    <div ref={panel} className="subagent-panel">
      {selected ? <SubagentTranscript task={selected} /> : <SubagentTaskList onClose={onClose} />}
    </div>
  )
}

function SubagentTaskList({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation()
  const tasks = useAppStore((state) => state.subagentTasks)
  const [showsFinished, setShowsFinished] = useState(false)
  const running = tasks.filter(({ status }) => status === 'running')
  const finished = tasks.filter(({ status }) => status !== 'running')

  return (
    <TranscriptPanel
      label={t('chat.subagentPanel.title')}
      header={
        <>
          <h2 className="truncate subagent-list-title">{t('chat.subagentPanel.title')}</h2>
          <IconButton title={t('chat.subagentPanel.close')} onClick={onClose}>
            <X />
          </IconButton>
        </>
      }
    >
      <div className="subagent-list">
        {tasks.length === 0 && <TranscriptNote>{t('chat.subagentPanel.empty')}</TranscriptNote>}
        {running.length > 0 && (
          <>
            <h3 className="subagent-group">{t('chat.subagentPanel.running')}</h3>
            <TaskRows tasks={running} />
          </>
        )}
        {finished.length > 0 && (
          <button
            type="button"
            className="quiet subagent-group"
            aria-expanded={showsFinished}
            onClick={() => setShowsFinished(!showsFinished)}
          >
            <ChevronRight className="disclosure" />
            {t('chat.subagentPanel.finished')} <span className="badge">{finished.length}</span>
          </button>
        )}
        {showsFinished && finished.length > 0 && <TaskRows tasks={finished} />}
      </div>
    </TranscriptPanel>
  )
}

function TaskRows({ tasks }: { tasks: SubagentTask[] }) {
  const select = useAppStore((state) => state.selectSubagentTask)
  return (
    <ul>
      {tasks.map((task) => (
        <li key={task.id}>
          <SubagentTaskRow task={task} onSelect={select} />
        </li>
      ))}
    </ul>
  )
}
