import '@xterm/xterm/css/xterm.css'
import { FitAddon } from '@xterm/addon-fit'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { WebLinksAddon } from '@xterm/addon-web-links'
import { Terminal } from '@xterm/xterm'
import { baseName } from '../../../shared/paths'
import { formatIpcError, inBackground } from '../../failures'
import { t } from '../../i18n'
import { openExternal } from '../../open-external'
import { isNativeClipboardShortcut } from './clipboard-keys'
import { safePaste } from './safe-paste'
import { TERMINAL_FONT } from './terminal-font'
import { buildTerminalTheme } from './terminal-theme'

export interface ShellView {
  terminal: Terminal
  /** Unless one runs. */
  startShell: () => Promise<void>
  /** False while the view has no size. */
  fitToSize: () => boolean
  close: () => void
}

const openLink = (_event: MouseEvent, address: string) => openExternal(address)

/** Draws a workspace's shell and passes on what is typed into it. */
export function openShellView(
  workspaceId: string,
  container: HTMLElement,
  fontSize: number,
  onShell: (name: string) => void,
): ShellView {
  const { terminal: shells, system } = window.vellDesktop
  const terminal = new Terminal({
    // The widths of characters below are one.
    allowProposedApi: true,
    cursorBlink: true,
    fontFamily: TERMINAL_FONT,
    fontSize,
    theme: buildTerminalTheme(),
    // Programs put one colour on another, and some themes have them close together.
    minimumContrastRatio: 4.5,
    linkHandler: {
      activate: openLink,
      // The text of such a link may say anything.
      hover: (_event, address) => {
        container.title = address
      },
      leave: () => container.removeAttribute('title'),
    },
  })
  const fitting = new FitAddon()
  terminal.loadAddon(fitting)
  terminal.loadAddon(new WebLinksAddon(openLink))
  // Programs count two columns for an emoji; else all that follows stands in the wrong place.
  terminal.loadAddon(new Unicode11Addon())
  terminal.unicode.activeVersion = '11'
  terminal.open(container)

  let isRunning = false
  let isClosed = false

  function fitToSize(): boolean {
    if (!container.clientWidth || !container.clientHeight) return false
    fitting.fit()
    inBackground(shells.resize(workspaceId, terminal.cols, terminal.rows))
    return true
  }

  async function startShell(): Promise<void> {
    if (isRunning || isClosed) return
    isRunning = true
    fitToSize()
    try {
      const { cols, rows } = terminal
      const { shell } = await shells.start(workspaceId, { cols, rows })
      if (!isClosed) onShell(baseName(shell))
    } catch (error) {
      if (isClosed) return
      isRunning = false
      terminal.write(`Failed to start terminal: ${formatIpcError(error)}\r\n`)
    }
  }

  terminal.attachCustomKeyEventHandler((event) => {
    if (!isNativeClipboardShortcut(event, system.platform, terminal.hasSelection())) return true
    // With Shift, as other terminals want it, the browser itself doesn't copy.
    if (event.type === 'keydown' && event.shiftKey && event.code === 'KeyC') {
      event.preventDefault()
      document.execCommand('copy')
    }
    return false
  })
  // The next Ctrl+C is meant for the program again.
  const onCopied = () => setTimeout(() => terminal.clearSelection())
  container.addEventListener('copy', onCopied)

  terminal.onData((data) => {
    if (isRunning) inBackground(shells.input(workspaceId, safePaste(data)))
  })
  // Of keys alone: the emulator answers programs through its data too. The key itself comes as data
  // right after this, and is not for the new shell.
  terminal.onKey(() => {
    if (!isRunning) queueMicrotask(startShell)
  })

  const unsubscribe = [
    shells.onData(({ workspaceId: source, data }) => {
      if (source !== workspaceId) return
      terminal.write(data, () => inBackground(shells.acknowledge(workspaceId, data.length)))
    }),
    shells.onExit(({ workspaceId: source, exitCode }) => {
      if (source !== workspaceId) return
      isRunning = false
      const lines = [
        '',
        '',
        `[process exited with code ${exitCode}]`,
        t('terminal.restartHint'),
        '',
      ]
      terminal.write(lines.join('\r\n'))
    }),
  ]
  // Emoji come with the first that is drawn, whose width was taken from a stand-in until then.
  const measureAgain = () => {
    terminal.options.fontFamily = 'monospace'
    terminal.options.fontFamily = TERMINAL_FONT
  }
  document.fonts.addEventListener('loadingdone', measureAgain)
  const sizes = new ResizeObserver(fitToSize)
  sizes.observe(container)

  return {
    terminal,
    startShell,
    fitToSize,
    close() {
      isClosed = true
      sizes.disconnect()
      document.fonts.removeEventListener('loadingdone', measureAgain)
      container.removeEventListener('copy', onCopied)
      for (const end of unsubscribe) end()
      inBackground(shells.stop(workspaceId))
      terminal.dispose()
    },
  }
}
