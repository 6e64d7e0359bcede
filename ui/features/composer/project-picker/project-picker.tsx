import './project-picker.css'
import { Check, ChevronDown, Folder, FolderOpen, House } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { leaveFocusToComposer } from '../../../controls/composer-focus'
import { usePopover } from '../../../controls/use-popover'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import {
  chooseFolder,
  chooseHome,
  chooseWorkspace,
  fetchHomePath,
  pickFolder,
} from './choose-project'
import { byLastUse, chatProjectSelection } from './selection'

/** Where the first prompt of a conversation will run. */
export function ChatProjectPicker() {
  const { t } = useTranslation()
  const workspaces = useAppStore((state) => state.workspaces)
  const activeWorkspace = useAppStore((state) => state.activeWorkspace)
  const [homePath, setHomePath] = useState<string | null>(null)
  const [isBusy, setBusy] = useState(false)
  const { root, isOpen, open, close } = usePopover()
  useEffect(() => {
    void fetchHomePath().then(setHomePath)
  }, [])
  // The agent was asked for and there is none without a project: here is where to choose one.
  const missedAt = useAppStore(({ chatHint }) => chatHint?.kind === 'noProject' && chatHint.id)
  useEffect(() => {
    if (missedAt !== false) open()
  }, [missedAt, open])
  const selected = chatProjectSelection(activeWorkspace, homePath)

  async function apply(choose: () => Promise<unknown>) {
    close()
    setBusy(true)
    try {
      await choose()
    } catch {
      // The picker goes on showing the project that is open.
    } finally {
      setBusy(false)
      leaveFocusToComposer(root.current)
    }
  }

  async function openFolder() {
    const folder = await pickFolder().catch(() => null)
    if (folder) {
      await apply(() => chooseFolder(folder))
      return
    }
    // A dialog that the shell draws into the page has closed the list.
    root.current?.querySelector('button')?.focus()
    open()
  }

  return (
    <div ref={root} className={`project-picker${isBusy ? ' project-picker-busy' : ''}`}>
      <button
        type="button"
        className="quiet"
        aria-expanded={isOpen}
        disabled={isBusy}
        title={selected?.path ?? homePath ?? t('chat.projectPicker.noProjectHomeDirectory')}
        onClick={isOpen ? close : open}
      >
        <Folder style={{ color: selected?.color }} />
        <span className="truncate">{selected?.name ?? t('chat.projectPicker.noProject')}</span>
        <ChevronDown className="project-picker-chevron" />
      </button>
      {isOpen && (
        <div className="menu project-picker-menu">
          <ProjectRow
            icon={<House />}
            name={t('chat.projectPicker.noProject')}
            path={homePath ?? t('chat.projectPicker.yourHomeDirectory')}
            isSelected={selected === null}
            onChoose={() => apply(() => chooseHome(homePath))}
          />
          {workspaces.length > 0 && <hr />}
          {byLastUse(workspaces).map(({ id, name, path, color }) => (
            <ProjectRow
              key={id}
              icon={<Folder style={{ color }} />}
              name={name}
              path={path}
              isSelected={id === selected?.id}
              onChoose={() => apply(() => chooseWorkspace(id))}
            />
          ))}
          <hr />
          <button type="button" onClick={openFolder}>
            <FolderOpen />
            {t('chat.projectPicker.openFolder')}
          </button>
        </div>
      )}
    </div>
  )
}

function ProjectRow({
  icon,
  name,
  path,
  isSelected,
  onChoose,
}: {
  icon: ReactNode
  name: string
  path: string
  isSelected: boolean
  onChoose: () => void
}) {
  return (
    <button type="button" aria-current={isSelected} onClick={onChoose}>
      {icon}
      <span className="project-picker-row">
        <span className="truncate">{name}</span>
        <span className="truncate muted small">{path}</span>
      </span>
      {isSelected && <Check />}
    </button>
  )
}
