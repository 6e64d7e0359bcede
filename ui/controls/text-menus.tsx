import {
  Clipboard,
  Copy,
  ExternalLink,
  Scissors,
  Search,
  StickyNote,
  TextSelect,
} from 'lucide-react'
import { inBackground } from '../failures'
import { t } from '../i18n'
import { openExternal } from '../open-external'
import { type ContextMenuItem, menuDivider } from './context-menu'
import { selectedEditor, tellEditor } from './editor-clipboard'
import { insertAtCaret } from './insert-text'
import { getSelectedText } from './selected-text'

const SEARCH_PAGE = 'https://duckduckgo.com/'

const write = (text: string) => inBackground(navigator.clipboard.writeText(text))

export function buildDefaultContextMenu(): ContextMenuItem[] {
  const selection = getSelectedText()
  return [
    {
      id: 'copy',
      label: t('common.copy'),
      icon: <Copy />,
      shortcut: t('contextMenu.shortcuts.copy'),
      disabled: !selection,
      action: () => write(selection),
    },
    {
      id: 'cut',
      label: t('common.cut'),
      icon: <Scissors />,
      shortcut: t('contextMenu.shortcuts.cut'),
      disabled: !selection,
      action: () => inBackground(cut(selection)),
    },
    {
      id: 'paste',
      label: t('common.paste'),
      icon: <Clipboard />,
      shortcut: t('contextMenu.shortcuts.paste'),
      action: () => inBackground(paste()),
    },
    menuDivider('default-rule'),
    {
      id: 'select-all',
      label: t('common.selectAll'),
      icon: <TextSelect />,
      shortcut: t('contextMenu.shortcuts.selectAll'),
      action: () => document.execCommand('selectAll'),
    },
    {
      id: 'copy-all',
      label: t('contextMenu.copyAllVisibleText'),
      icon: <Copy />,
      disabled: !selection,
      action: () => write(selection),
    },
  ]
}

/** Nothing is deleted that the clipboard doesn't have. */
async function cut(selection: string): Promise<void> {
  await navigator.clipboard.writeText(selection)
  if (getSelectedText() !== selection) return
  const editor = selectedEditor()
  if (editor) tellEditor(editor, 'cut')
  else document.execCommand('delete')
}

/** By then the menu is gone, and the focus is back where it was. */
async function paste(): Promise<void> {
  const text = await navigator.clipboard.readText()
  // With a picture on the clipboard, nothing would replace what is selected.
  if (text) insertAtCaret(text)
}

/** For a code block or inline code. */
export function buildCodeBlockContextMenu(code: string): ContextMenuItem[] {
  return [
    {
      id: 'copy-code',
      label: t('contextMenu.copyCodeBlock'),
      icon: <Copy />,
      shortcut: t('contextMenu.shortcuts.copyCodeBlock'),
      action: () => write(code),
    },
    {
      id: 'search-code',
      label: t('contextMenu.searchSelection'),
      icon: <Search />,
      disabled: !getSelectedText(),
      action: () => {
        const selection = getSelectedText()
        if (selection) openExternal(`${SEARCH_PAGE}?q=${encodeURIComponent(selection)}`)
      },
    },
    ...buildDefaultContextMenu(),
  ]
}

export function buildMessageContextMenu(
  content: string,
  onAddToNotes: (text: string) => void,
): ContextMenuItem[] {
  const selection = getSelectedText()
  return [
    {
      id: 'copy-message',
      label: t('contextMenu.copyMessage'),
      icon: <Copy />,
      action: () => write(content),
    },
    {
      id: 'copy-selection',
      label: t('contextMenu.copySelection'),
      icon: <Copy />,
      disabled: !selection,
      action: () => write(selection),
    },
    {
      id: 'add-to-notes',
      label: t(selection ? 'contextMenu.addSelectionToNotes' : 'contextMenu.addMessageToNotes'),
      icon: <StickyNote />,
      action: () => onAddToNotes(selection || content),
    },
    menuDivider('message-rule'),
    ...buildDefaultContextMenu(),
  ]
}

export function buildLinkContextMenu(url: string): ContextMenuItem[] {
  return [
    {
      id: 'open-link',
      label: t('contextMenu.openLink'),
      icon: <ExternalLink />,
      action: () => openExternal(url),
    },
    {
      id: 'copy-link',
      label: t('contextMenu.copyLink'),
      icon: <Copy />,
      action: () => write(url),
    },
    menuDivider('link-rule'),
    ...buildDefaultContextMenu(),
  ]
}
