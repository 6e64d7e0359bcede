import type { SessionListEntry } from '../../../shared/types/sessions'
import { showChat } from '../../commands/moves'
import { useAppStore } from '../../store'
import { provideWorkspace } from '../../store/sessions/provide-workspace'

// Whatever fails tells so in the chat. Another session brings another agent, so that only the one
// that failed has to come up again before its workspace is opened.

const state = () => useAppStore.getState()

/** False where the user has to stay: the workspace didn't open, or its agent doesn't start. */
async function activate(workspaceId: string): Promise<boolean> {
  return (await state().activateWorkspace(workspaceId)) && (await reviveAgent())
}

/** What kept the agent from starting may be mended by now. */
export async function reviveAgent(): Promise<boolean> {
  if (state().vellStatus === 'error') await state().startVell()
  return state().vellStatus !== 'error'
}

function showLatest(): void {
  state().requestChatScrollToBottom()
  showChat(state())
}

export async function openFolder(folder: string): Promise<void> {
  const workspace = await provideWorkspace(state, folder)
  if (workspace) await openWorkspace(workspace.id)
  else showLatest()
}

export async function openWorkspace(workspaceId: string): Promise<void> {
  if (await activate(workspaceId)) showLatest()
}

export async function startSession(workspaceId: string): Promise<void> {
  if (!(await state().activateWorkspace(workspaceId))) return
  await state().createNewSession()
  showLatest()
}

export async function openSession(session: SessionListEntry): Promise<void> {
  if (await state().openSessionItem(session)) showLatest()
}

export async function openDiff(workspaceId: string): Promise<void> {
  if (await activate(workspaceId)) state().setCurrentView('diff')
}
