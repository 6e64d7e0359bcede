import { expect, test, vi } from 'vitest'
import { RESET_SETTINGS } from '../../shared/settings/app-settings'
import type { KeyboardShortcuts } from '../../shared/types/settings'
import { eventually } from '../../test/eventually'
import { openStore, runtime, sessionFile, WORKSPACE } from '../store/testing'

async function openKeyboard() {
  const { shortcuts } = RESET_SETTINGS
  const page = await openStore({ 'workspace:set-active': (id) => ({ ...WORKSPACE, id }) })
  Object.assign(page.bridge.api.system, { platform: 'linux' })
  const { handleAppShortcut, handleAppShortcutAfterTarget } = await import('./app-shortcuts')

  /** Presses "Ctrl+Shift+K"; answers when the page took the key: before the focused element, after, or never. */
  function press(keys: string, { inside = '', repeat = false, isTaken = false } = {}) {
    const parts = keys.split('+')
    const key = parts.at(-1)!
    const event = {
      key,
      code: /^[A-Z]$/.test(key) ? `Key${key}` : key,
      ctrlKey: parts.includes('Ctrl'),
      shiftKey: parts.includes('Shift'),
      altKey: parts.includes('Alt'),
      metaKey: false,
      repeat,
      defaultPrevented: false,
      preventDefault: () => {
        event.defaultPrevented = true
      },
      stopPropagation: vi.fn(),
      target: { closest: (selector: string) => (selector === inside ? {} : null) },
    }
    handleAppShortcut(event as never)
    if (event.defaultPrevented) return 'before'
    if (isTaken) event.preventDefault()
    handleAppShortcutAfterTarget(event as never)
    return event.defaultPrevented && !isTaken ? 'after' : 'never'
  }
  const rebind = (changes: Partial<KeyboardShortcuts>) =>
    page.get().setSettingsDraft({ shortcuts: { ...shortcuts, ...changes } })
  return { ...page, press, rebind }
}

test('a shortcut wins over the focused element, unless the key is the element’s own', async () => {
  const { press } = await openKeyboard()
  expect(press('Ctrl+B')).toBe('before')
  expect(press('Ctrl+B', { inside: '.xterm' })).toBe('after')
  expect(press('Ctrl+Shift+BracketRight', { inside: '.xterm' })).toBe('before')
  expect(press('Ctrl+Shift+BracketRight', { inside: '.cm-editor' })).toBe('after')
  expect(press('Ctrl+B', { inside: '.cm-editor', isTaken: true })).toBe('never')
  expect(press('Ctrl+B', { inside: '[data-shortcut-recorder]' })).toBe('never')
  expect(press('Ctrl+Alt+B')).toBe('never')
})

test('a key that is held down acts once', async () => {
  const { press, get } = await openKeyboard()
  press('Ctrl+B')
  expect(press('Ctrl+B', { repeat: true })).toBe('before')
  expect(get().sidebarOpen).toBe(false)
})

test('new keys work before they are saved, and none while two actions share theirs', async () => {
  const { press, rebind, get } = await openKeyboard()
  rebind({ commandPalette: 'Ctrl+Shift+J' })
  expect(press('Ctrl+K')).toBe('never')
  expect(press('Ctrl+Shift+J')).toBe('before')
  expect(get().commandPaletteOpen).toBe(true)
  rebind({ commandPalette: 'Mod+B' })
  expect(press('Ctrl+B')).toBe('never')
  expect(press('Ctrl+T')).toBe('never')
})

test('keys go round the projects and the open sessions', async () => {
  const { press, get, set, settle, bridge } = await openKeyboard()
  set({
    workspaces: [WORKSPACE, { ...WORKSPACE, id: 'w2', createdAt: 2 }],
    sessionRuntimes: { a: runtime('a'), b: runtime('b', { active: false }) },
    currentView: 'sessions',
  })
  press('Ctrl+BracketLeft')
  expect(get().currentView).toBe('chat')
  await eventually(() => expect(bridge.callsTo('session:switch')[0]).toContain(sessionFile('b')))

  press('Ctrl+Shift+BracketLeft')
  await settle()
  expect(get().activeWorkspace?.id).toBe('w2')
  press('Ctrl+Shift+BracketRight')
  await settle()
  expect(get().activeWorkspace?.id).toBe(WORKSPACE.id)
})

test('a view that the menu opens comes in front of all workflows', async () => {
  const { get } = await openKeyboard()
  const { runMenuAction } = await import('./actions')
  get().setWorkflowPanelOpen(true)
  runMenuAction('menu:new-workspace')
  expect(get()).toMatchObject({ currentView: 'settings', workflowPanelOpen: false })
})
