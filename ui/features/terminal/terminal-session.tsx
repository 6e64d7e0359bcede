import './terminal.css'
import { Eraser, Maximize2, Minimize2, SquareTerminal, X } from 'lucide-react'
import {
  type MouseEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { leaveFocusToComposer } from '../../controls/composer-focus'
import { useContextMenu } from '../../controls/context-menu'
import { IconButton } from '../../controls/icon-button'
import { focusBehindLayers } from '../../controls/modal-focus'
import { ResizeHandle } from '../../controls/resize-handle'
import { useTranslation } from '../../i18n'
import { useShownTheme } from '../../model/themes/apply-theme'
import { useAppStore } from '../../store'
import { settingOf } from '../../store/settings/setting'
import type { AppStore } from '../../store/store'
import { usesCtrlClipboardShortcuts } from './clipboard-keys'
import { openShellView, type ShellView } from './shell-view'
import { clampTerminalHeight, DEFAULT_TERMINAL_HEIGHT } from './terminal-height'
import { buildTerminalContextMenu } from './terminal-menu'
import { buildTerminalTheme } from './terminal-theme'

const selectTerminalFontSize = (state: AppStore) => settingOf(state, 'terminalFontSize')

/** One workspace's shell with its header. */
export function TerminalSession({
  workspaceId,
  visible,
  justOpened,
}: {
  workspaceId: string
  visible: boolean
  justOpened: RefObject<boolean>
}) {
  const { t } = useTranslation()
  const panel = useRef<HTMLElement>(null)
  const container = useRef<HTMLDivElement>(null)
  const view = useRef<ShellView>(null)
  const [height, setHeight] = useState(DEFAULT_TERMINAL_HEIGHT)
  const [isMaximized, setMaximized] = useState(false)
  const [shellLabel, setShellLabel] = useState<string | null>(null)
  const fontSize = useAppStore(selectTerminalFontSize)
  const toggleTerminal = useAppStore((state) => state.toggleTerminal)
  const theme = useShownTheme()
  const menu = useContextMenu()

  useLayoutEffect(() => {
    const size = selectTerminalFontSize(useAppStore.getState())
    const opened = openShellView(workspaceId, container.current!, size, setShellLabel)
    view.current = opened
    return () => {
      view.current = null
      opened.close()
    }
  }, [workspaceId])

  useEffect(() => {
    if (!visible) return
    // By then the panel has its size.
    const shown = setTimeout(() => {
      void view.current?.startShell()
      if (!view.current?.fitToSize()) return
      // A prompt meant for the next project must not end up in its shell.
      if (justOpened.current) focusBehindLayers(view.current.terminal.textarea!)
      justOpened.current = false
    })
    const leaving = panel.current
    return () => {
      clearTimeout(shown)
      leaveFocusToComposer(leaving)
    }
  }, [visible, justOpened])

  useEffect(() => {
    view.current!.terminal.options.fontSize = fontSize
    view.current!.fitToSize()
  }, [fontSize])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the colours are the shown theme's
  useEffect(() => {
    view.current!.terminal.options.theme = buildTerminalTheme()
  }, [theme])

  function clear() {
    view.current?.terminal.clear()
    view.current?.terminal.focus()
  }

  function toggleMaximized() {
    setMaximized(!isMaximized)
    view.current?.terminal.focus()
  }

  /** A press beside the letters is for the shell too. */
  function takeKeys(press: MouseEvent) {
    if (press.defaultPrevented || (press.target as Element).closest('button')) return
    press.preventDefault()
    view.current?.terminal.focus()
  }

  function resize(delta: number) {
    const { offsetHeight, parentElement } = panel.current!
    setHeight(clampTerminalHeight(offsetHeight - delta, parentElement!.clientHeight))
    setMaximized(false)
  }

  return (
    <section
      ref={panel}
      className={`terminal-panel${isMaximized ? ' terminal-maximized' : ''}`}
      style={{ height: isMaximized ? undefined : height }}
      hidden={!visible}
      aria-label={t('terminal.title')}
      onMouseDown={takeKeys}
    >
      <ResizeHandle axis="y" onResize={resize} />
      <header>
        <SquareTerminal className="terminal-icon" />
        <h2 className="small">{t('terminal.title')}</h2>
        <span className="muted small mono truncate">{shellLabel}</span>
        <span className="terminal-tools">
          <IconButton
            title={t('terminal.clearTitle')}
            label={t('terminal.clearAriaLabel')}
            onClick={clear}
          >
            <Eraser />
          </IconButton>
          <IconButton
            title={t(isMaximized ? 'terminal.restoreLabel' : 'terminal.maximizeLabel')}
            onClick={toggleMaximized}
          >
            {isMaximized ? <Minimize2 /> : <Maximize2 />}
          </IconButton>
          <IconButton title={t('terminal.hideTitle')} onClick={toggleTerminal}>
            <X />
          </IconButton>
        </span>
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the emulator inside takes the keys */}
      <div
        ref={container}
        className="terminal-screen"
        onContextMenu={(event) => {
          const { terminal } = view.current!
          const { platform } = window.vellDesktop.system
          const showShortcuts = usesCtrlClipboardShortcuts(platform)
          menu.show(event, buildTerminalContextMenu(terminal, showShortcuts))
        }}
      />
      {menu.ContextMenuComponent}
    </section>
  )
}
