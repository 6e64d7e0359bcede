import { Archive, ArchiveRestore, MessageSquare, Pencil, Trash2, Workflow } from 'lucide-react'
import type { SessionListEntry } from '../../../shared/types/sessions'
import { type ContextMenuItem, menuDivider } from '../../controls/context-menu'
import { t } from '../../i18n'
import { useAppStore } from '../../store'
import { getSessionTitle } from './labels'
import { runtimeOf } from './listed-session'

export interface SessionMenuActions {
  onOpen: (entry: SessionListEntry) => void
  onArchive: (sessionId: string) => void
  onUnarchive: (sessionId: string) => void
  /** The user has been asked. */
  onDelete: (entry: SessionListEntry) => void
  onRuns: (entry: SessionListEntry) => void
  onRename?: (entry: SessionListEntry) => void
}

export function buildSessionContextMenu(
  entry: SessionListEntry,
  isArchived: boolean,
  { onOpen, onArchive, onUnarchive, onDelete, onRuns, onRename }: SessionMenuActions,
): ContextMenuItem[] {
  const { sessionId } = entry
  const name = getSessionTitle(entry.name, sessionId, entry.preview)
  const items: (ContextMenuItem | undefined)[] = [
    {
      id: 'session-open',
      label: t('contextMenu.openSession'),
      icon: <MessageSquare />,
      action: () => onOpen(entry),
    },
    {
      id: 'session-runs',
      label: t('contextMenu.workflowRuns'),
      icon: <Workflow />,
      action: () => onRuns(entry),
    },
    menuDivider('session-rule'),
    isArchived
      ? {
          id: 'session-unarchive',
          label: t('contextMenu.unarchive'),
          icon: <ArchiveRestore />,
          action: () => onUnarchive(sessionId),
        }
      : {
          id: 'session-archive',
          label: t('contextMenu.archive'),
          icon: <Archive />,
          action: () => onArchive(sessionId),
        },
    onRename && {
      id: 'session-rename',
      label: t('contextMenu.rename'),
      icon: <Pencil />,
      action: () => onRename(entry),
    },
    {
      id: 'session-delete',
      label: t('contextMenu.deleteSessionLabel'),
      icon: <Trash2 />,
      action: async () => {
        if (await confirmDeletion(entry, name)) onDelete(entry)
      },
    },
  ]
  return items.filter((item) => item !== undefined)
}

function confirmDeletion(entry: SessionListEntry, name: string): Promise<boolean> {
  const state = useAppStore.getState()
  const runtime = runtimeOf(entry)(state)
  return state.requestConfirm({
    title: t('contextMenu.deleteSessionConfirmTitle'),
    message: t('contextMenu.deleteSessionConfirmMessage', { name }),
    confirmLabel: t('common.delete'),
    danger: true,
    endedRuntimes: runtime && [runtime.runtimeId],
  })
}
