import './task-launcher.css'
import { LoaderCircle, Play } from 'lucide-react'
import { type KeyboardEvent, useId, useState } from 'react'
import { DialogBox, DialogOverlay } from '../../controls/dialog'
import { useAction } from '../../controls/use-action'
import { useTranslation } from '../../i18n'
import { isImeComposing } from '../../shortcuts'
import { useAppStore } from '../../store'
import { selectAgentLabel } from '../../store/labels'

/** Starts a fresh session in any project, with a task as its first prompt. */
export function TaskLauncher() {
  const isOpen = useAppStore((state) => state.taskLauncherOpen)
  return isOpen && <OpenLauncher />
}

function OpenLauncher() {
  const { t } = useTranslation()
  const id = useId()
  const workspaces = useAppStore((state) => state.workspaces)
  const activeId = useAppStore((state) => state.activeWorkspace?.id)
  const agent = useAppStore(selectAgentLabel)
  const launchTask = useAppStore((state) => state.launchTask)
  const setOpen = useAppStore((state) => state.setTaskLauncherOpen)
  const [chosenId, setChosenId] = useState(activeId)
  const [prompt, setPrompt] = useState('')
  const [wantsWorktree, setWantsWorktree] = useState(false)
  const { isBusy, error, setError, act } = useAction()
  const find = (wanted: string | undefined) => workspaces.find(({ id }) => id === wanted)
  const workspace = find(chosenId) ?? find(activeId) ?? workspaces[0]
  const workspaceId = workspace?.id
  // A stand-in becomes the choice, so that it doesn't follow the workspace that is shown.
  if (workspaceId !== chosenId) setChosenId(workspaceId)
  // A worktree holds one repository, and would leave out the task's others.
  const mayIsolate = workspace?.kind !== 'repoSet'
  const isolated = wantsWorktree && mayIsolate
  const hasTask = prompt.trim() !== ''

  function close(): void {
    if (!isBusy) setOpen(false)
  }

  function start(): void {
    if (!workspaceId || !hasTask) return
    act(async () => {
      if (await launchTask({ workspaceId, prompt, isolated, onFailure: setError })) setOpen(false)
    })
  }

  function startByKey(event: KeyboardEvent): void {
    const isChord = event.key === 'Enter' && (event.ctrlKey || event.metaKey)
    if (!isChord || isImeComposing(event.nativeEvent)) return
    event.preventDefault()
    start()
  }

  return (
    <DialogOverlay onBackdrop={close}>
      <DialogBox
        prompt={`${t('missionControl.newTask')}\n${t('taskLauncher.subtitle', { agent })}`}
        closeTitle={t('taskLauncher.closeAriaLabel')}
        closeDisabled={isBusy}
        isWritten={hasTask}
        onCancel={close}
        wide
      >
        <div className="launcher-field">
          <label htmlFor={`${id}-project`}>{t('common.project')}</label>
          <select
            id={`${id}-project`}
            disabled={isBusy || !workspaceId}
            value={workspaceId ?? ''}
            onChange={(event) => setChosenId(event.target.value)}
            onKeyDown={startByKey}
          >
            {!workspaceId && <option value="">{t('taskLauncher.openProjectFirst')}</option>}
            {workspaces.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </select>
        </div>
        <div className="launcher-field">
          <label htmlFor={`${id}-task`}>{t('taskLauncher.task')}</label>
          <textarea
            id={`${id}-task`}
            rows={6}
            data-autofocus
            placeholder={t('taskLauncher.taskPlaceholder')}
            disabled={isBusy}
            value={prompt}
            onChange={(event) => setPrompt(event.target.value)}
            onKeyDown={startByKey}
          />
        </div>
        <label className="launcher-choice">
          <input
            type="checkbox"
            disabled={isBusy || !mayIsolate}
            checked={isolated}
            onChange={(event) => setWantsWorktree(event.target.checked)}
            onKeyDown={startByKey}
          />
          <span>{t('taskLauncher.isolatedWorktree.label')}</span>
          <span className="muted small">{t('taskLauncher.isolatedWorktree.description')}</span>
        </label>
        <p className="muted small">{t('taskLauncher.footerNote')}</p>
        {error && (
          <p role="alert" className="notice error launcher-error">
            {error}
          </p>
        )}
        <div className="dialog-actions">
          <button type="button" disabled={isBusy} onClick={close}>
            {t('common.cancel')}
          </button>
          <button
            type="button"
            className="primary"
            disabled={isBusy || !workspaceId || !hasTask}
            onClick={start}
          >
            {isBusy ? <LoaderCircle className="spinning" /> : <Play />}
            {t(isBusy ? 'taskLauncher.starting' : 'taskLauncher.startTask')}
          </button>
        </div>
      </DialogBox>
    </DialogOverlay>
  )
}
