import './subagent-panel.css'
import { ChevronRight, X } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import type { SubagentTask } from '../../../shared/types/workflows'
import { TranscriptNote, TranscriptPanel } from '../../chat/transcript/transcript'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { SubagentTaskRows } from './subagent-task-row'
import { SubagentTranscript } from './subagent-transcript'

/** The subagents of the shown session, or the work of the chosen one. */
export function SubagentPanel({ onClose }: { onClose: () => void }) {
  const tasks = useAppStore((state) => state.subagentTasks)
  const selectedId = useAppStore((state) => state.selectedSubagentTaskId)
  const selected = tasks.find(({ id }) => id === selectedId)
  const panel = useRef<HTMLDivElement>(null)
  const hadFocus = panel.current?.contains(document.activeElement)
  // The button that had the focus goes with its view, or with the end of its subagent.
  useLayoutEffect(() => {
    if (hadFocus && document.activeElement === document.body) {
      panel.current
        ?.querySelector<HTMLElement>(selected ? 'button' : '.subagent-list button')
        ?.focus()
    }
  })

  return (
    <div ref={panel} className="subagent-panel">
      {selected ? (
        <SubagentTranscript task={selected} />
      ) : (
        <SubagentTaskList tasks={tasks} onClose={onClose} />
      )}
    </div>
  )
}

function SubagentTaskList({ tasks, onClose }: { tasks: SubagentTask[]; onClose: () => void }) {
  const { t } = useTranslation()
  const select = useAppStore((state) => state.selectSubagentTask)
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
            <SubagentTaskRows tasks={running} onSelect={select} />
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
        {showsFinished && finished.length > 0 && (
          <SubagentTaskRows tasks={finished} onSelect={select} />
        )}
      </div>
    </TranscriptPanel>
  )
}
