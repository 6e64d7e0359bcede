/*
 * Renders the palette while the store's open flag is set and turns a typed query into one numbered
 * list of options. Commands come from the catalogue filter and take the first indexes; workspaces,
 * sessions and files from the switcher filters follow them. The highlight is a single index into
 * that joined list, shared by the keyboard, the pointer and the ids the search field points to.
 * Choosing an index either runs or inserts a command, or opens an item through the store, and then
 * closes the palette.
 */
import { type KeyboardEvent, useEffect, useId, useMemo, useState } from 'react'
import {
  filterCommands,
  groupCommands,
  guiCommandFor,
  invocationToken,
  type SlashCommand,
} from '../../commands/catalogue'
import { CommandResults } from '../../commands/command-results'
import { showChat } from '../../commands/moves'
import { openFilePreview } from '../../commands/open-file-preview'
import { useCommandCatalog } from '../../commands/use-command-catalog'
import { useTranslation } from '../../i18n'
import { isImeComposing } from '../../shortcuts'
import { useAppStore } from '../../store'
import { useFilesNamed } from '../files/search/use-files-named'
import { SearchDialog } from './search-dialog'
import { filterSessions, filterWorkspaces, type SwitcherItem, switcherKey } from './switcher'
import { SwitcherRow } from './switcher-row'

/** One field for everything that has a name: commands, workspaces, sessions and files. */
export function CommandPalette() {
  // Palette is mounted only while the flag is set, so each opening starts with an empty query, the
  // first option highlighted and a new refresh of the session list.
  const isOpen = useAppStore((state) => state.commandPaletteOpen)
  return isOpen ? <Palette /> : null
}

/**
 * Kept outside the component so that each render passes the same object to the file search.
 */
const FILE_SEARCH = { delayMs: 150, most: 8 }
/**
 * The order has to match the order in which useSwitcherItems joins its lists. Indexes follow that
 * joined list, so with another order here the arrow keys would jump between sections instead of
 * walking down the screen.
 */
const SECTIONS = [
  { kind: 'workspace', label: 'palette.sections.workspaces' },
  { kind: 'session', label: 'palette.sections.sessions' },
  { kind: 'file', label: 'palette.sections.files' },
] as const

function Palette() {
  const { t } = useTranslation()
  const close = useAppStore((state) => state.setCommandPalette)
  const refreshSessionList = useAppStore((state) => state.refreshSessionList)
  const activeWorkspaceId = useAppStore((state) => state.activeWorkspace?.id)
  const { builtins, allCommands } = useCommandCatalog()
  const [query, setQuery] = useState('')
  const [highlight, setHighlight] = useState(0)
  const listId = useId()

  // The void makes the effect return undefined; React would otherwise take the returned promise
  // for a cleanup function.
  useEffect(() => void refreshSessionList(), [refreshSessionList])

  const { grouped, flat } = useMemo(
    () => groupCommands(filterCommands(allCommands, query), t),
    [allCommands, query, t],
  )
  const items = useSwitcherItems(query)
  const count = flat.length + items.length
  // Keeps the highlight inside a list that shrinks while the user types: highlight 5 with 3
  // options left gives 2. With no options the inner minimum is -1 and the outer maximum lifts it
  // to 0.
  const activeIndex = Math.max(0, Math.min(highlight, count - 1))
  // Setting state during render makes React render again at once with the corrected value. The
  // condition ends this after one pass, since clamping a clamped index changes nothing.
  if (activeIndex !== highlight) setHighlight(activeIndex)

  // The rows and the field's activeId must both get their ids from here, or the field would point
  // to an element that does not exist.
  const optionId = (index: number) => `${listId}-${index}`

  // A command with a counterpart in the interface runs directly. Any other is put into the prompt
  // as its token, after the chat has been brought up, and is left there for the user to complete
  // or send.
  function runCommand(command: SlashCommand): void {
    const builtin = guiCommandFor(command, builtins)
    if (builtin) builtin.run()
    else {
      const state = useAppStore.getState()
      showChat(state)
      state.insertPrompt(invocationToken(command.name, command.source))
    }
    close(false)
  }
  // Does not wait for the item to open: the palette closes at once while the store goes on
  // working.
  function open(item: SwitcherItem): void {
    void openItem(item)
    close(false)
  }
  // Maps an index of the joined list back to its source. With 3 commands, index 4 is items[1];
  // index 1 is a command, and the negative item index it also yields finds nothing. With an empty
  // list neither is found and the palette just closes.
  function choose(index: number): void {
    const command = flat[index]
    const item = items[index - flat.length]
    if (command) runCommand(command)
    else if (item) open(item)
    else close(false)
  }

  function onKeyDown(event: KeyboardEvent): void {
    // During IME composition Enter and the arrows belong to the input method, so they must not
    // choose or move anything here.
    if (isImeComposing(event.nativeEvent)) return
    switch (event.key) {
      case 'Escape':
        close(false)
        break
      case 'ArrowDown':
        setHighlight(Math.max(0, Math.min(activeIndex + 1, count - 1)))
        break
      case 'ArrowUp':
        setHighlight(Math.max(0, activeIndex - 1))
        break
      case 'Enter':
      // Tab chooses like Enter; left to the browser it would move the focus out of the field.
      case 'Tab':
        choose(activeIndex)
        break
      default:
        // Returns before preventDefault, so that ordinary typing still reaches the field.
        return
    }
    event.preventDefault()
  }

  return (
    <SearchDialog
      label={t('settings.shortcuts.commandPalette')}
      placeholder={t('palette.searchPlaceholder')}
      hint={t('palette.navigationHint')}
      query={query}
      listId={listId}
      activeId={count > 0 ? optionId(activeIndex) : undefined}
      onQueryChange={setQuery}
      onKeyDown={onKeyDown}
      onClose={() => close(false)}
    >
      {count === 0 && <p className="search-frame-empty muted">{t('palette.noMatches')}</p>}
      <CommandResults
        grouped={grouped}
        flat={flat}
        activeIndex={activeIndex}
        onSelect={runCommand}
        onHover={setHighlight}
        optionId={optionId}
      />
      {SECTIONS.map(({ kind, label }) => {
        const rows = items.filter((item) => item.kind === kind)
        if (rows.length === 0) return null
        return (
          // biome-ignore lint/a11y/useSemanticElements: a group of options, not of fields
          <div key={kind} role="group" aria-label={t(label)}>
            <div className="result-heading">{t(label)}</div>
            {rows.map((item) => {
              // The position in the whole list, not in the section: with 3 commands and 2
              // workspaces the first session gets index 5. It relies on the rows being the same
              // objects as in items, which filter keeps.
              const index = flat.length + items.indexOf(item)
              return (
                <SwitcherRow
                  key={switcherKey(item)}
                  id={optionId(index)}
                  item={item}
                  isActive={index === activeIndex}
                  activeWorkspaceId={activeWorkspaceId}
                  onSelect={() => open(item)}
                  onHover={() => setHighlight(index)}
                />
              )
            })}
          </div>
        )
      })}
    </SearchDialog>
  )
}

/** Workspaces, sessions and files; a query that starts with a slash is about commands alone. */
function useSwitcherItems(typed: string): SwitcherItem[] {
  const workspaces = useAppStore((state) => state.workspaces)
  const sessions = useAppStore((state) => state.sessionList)
  const isCommandQuery = typed.trimStart().startsWith('/')
  // The file search hook has to be called on every render, so a command query passes it an empty
  // string instead of skipping the call.
  const query = isCommandQuery ? '' : typed.trim()
  const files = useFilesNamed(query, FILE_SEARCH)
  return useMemo(() => {
    if (isCommandQuery) return []
    // Sessions join only once something is typed, while workspaces go through their filter even
    // for an empty query.
    return [
      ...filterWorkspaces(workspaces, query).map(
        (workspace): SwitcherItem => ({ kind: 'workspace', workspace }),
      ),
      ...(query ? filterSessions(sessions, query) : []).map(
        (session): SwitcherItem => ({ kind: 'session', session }),
      ),
      ...files.map((file): SwitcherItem => ({ kind: 'file', file })),
    ]
  }, [isCommandQuery, query, workspaces, sessions, files])
}

async function openItem(item: SwitcherItem): Promise<void> {
  const { activateWorkspace, openSessionItem, requestComposerFocus } = useAppStore.getState()
  switch (item.kind) {
    case 'workspace':
      // The composer gets the focus only when the activation reports success.
      if (await activateWorkspace(item.workspace.id)) requestComposerFocus()
      break
    case 'session':
      await openSessionItem(item.session)
      break
    case 'file':
      // Reads the store again, because the state taken before the wait may be out of date by now.
      if (await openFilePreview(item.file)) showChat(useAppStore.getState())
      break
  }
}
