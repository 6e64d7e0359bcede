import type { Terminal } from '@xterm/xterm'
import { Clipboard, Copy, TextSelect, Trash2 } from 'lucide-react'
import { type ContextMenuItem, menuDivider } from '../../controls/context-menu'
import { inBackground } from '../../failures'
import { t } from '../../i18n'

export function buildTerminalContextMenu(
  terminal: Terminal,
  showShortcuts: boolean,
): ContextMenuItem[] {
  const selection = terminal.getSelection()
  const { clipboard } = navigator
  return [
    {
      id: 'terminal-copy',
      label: t('common.copy'),
      icon: <Copy />,
      shortcut: showShortcuts ? t('contextMenu.shortcuts.copy') : undefined,
      disabled: !selection,
      action: () => inBackground(clipboard.writeText(selection)),
    },
    {
      id: 'terminal-paste',
      label: t('common.paste'),
      icon: <Clipboard />,
      shortcut: showShortcuts ? t('contextMenu.shortcuts.paste') : undefined,
      action: () => inBackground(clipboard.readText().then((text) => terminal.paste(text))),
    },
    menuDivider('terminal-rule'),
    {
      id: 'terminal-select-all',
      label: t('common.selectAll'),
      icon: <TextSelect />,
      action: () => terminal.selectAll(),
    },
    {
      id: 'terminal-clear',
      label: t('terminal.clearAriaLabel'),
      icon: <Trash2 />,
      action: () => terminal.clear(),
    },
  ]
}
