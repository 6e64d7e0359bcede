import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { lazily } from '../../controls/lazily'
import { inBackground } from '../../failures'
import { useAppStore } from '../../store'
import { loadTerminalFont } from './terminal-font'

const TerminalSession = lazily(async () => {
  const [module] = await Promise.all([import('./terminal-session'), loadTerminalFont()])
  return module.TerminalSession
})

/** Below the panes of the chat: the shell of the workspace in front. */
export function TerminalPanel() {
  const workspaces = useAppStore((state) => state.workspaces)
  const activeId = useAppStore((state) => state.activeWorkspace?.id)
  const isOpen = useAppStore((state) => state.terminalOpen)
  /** Until the terminal has had the keys: who opens it wants to type there. */
  const justOpened = useRef(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: it was opened for the workspace then in front
  useLayoutEffect(() => {
    justOpened.current = false
  }, [activeId])
  useLayoutEffect(() => {
    justOpened.current = isOpen
  }, [isOpen])

  return workspaces.map(({ id, path }) => (
    <ProjectTerminal
      key={`${id}:${path}`}
      workspaceId={id}
      visible={isOpen && id === activeId}
      justOpened={justOpened}
    />
  ))
}

/** Nothing until it is first seen; from then on the shell and its output stay, shown or not. */
function ProjectTerminal(props: {
  workspaceId: string
  visible: boolean
  justOpened: RefObject<boolean>
}) {
  const { workspaceId, visible } = props
  const [wasSeen, setWasSeen] = useState(visible)
  if (visible && !wasSeen) setWasSeen(true)

  // After a reload a shell may run on that nobody shows. It isn't held up for that.
  useEffect(() => {
    if (wasSeen) return
    const { onData, acknowledge } = window.vellDesktop.terminal
    return onData(({ workspaceId: source, data }) => {
      if (source === workspaceId) inBackground(acknowledge(workspaceId, data.length))
    })
  }, [wasSeen, workspaceId])

  return wasSeen && <TerminalSession {...props} />
}
