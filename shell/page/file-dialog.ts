import type { FileFilter } from 'electron'
import { foldText } from '../../shared/text/fold-text'
import type { Dialogs, FolderEntry, PathKind } from '../messages'
import { make, openFrame } from './dialog-frame'
import { dialogText } from './dialog-texts'
import { callService } from './transport'

const separator = navigator.platform.startsWith('Win') ? '\\' : '/'
const join = (folder: string, name: string) =>
  folder.endsWith(separator) ? folder + name : folder + separator + name

/** A typed path may begin at the home folder; any other that has no root is meant from the folder shown. */
const typedPath = (folder: string, path: string) =>
  /^(?:[a-z]:|~)?[\\/]|^~$/i.test(path) ? path : join(folder, path)

/** The folder that a path stands in, and its name there. */
function splitPath(path: string): [folder: string, name: string] {
  const end = Math.max(path.lastIndexOf('/'), path.lastIndexOf(separator)) + 1
  return [path.slice(0, end), path.slice(end)]
}

/** All filters count at once: there is no list to choose one from. */
function isShown({ name, isFolder }: FolderEntry, filters: FileFilter[] = []): boolean {
  if (isFolder || filters.length === 0) return true
  return filters
    .flatMap(({ extensions }) => extensions)
    .some(
      (extension) =>
        extension === '*' || name.toLowerCase().endsWith(`.${extension}`.toLowerCase()),
    )
}

interface Chooser {
  title: string
  start: string
  button: string
  filters?: FileFilter[]
  /** What may be chosen; a path to save to need not exist. */
  kinds?: PathKind[]
  /** The chosen path is a new one, written into the field under the list. */
  name?: string
  multiple?: boolean
}

/** A plain file chooser: a path to type, a folder to walk through. Null when cancelled. */
function choose(chooser: Chooser): Promise<string[] | null> {
  return new Promise((resolve) => {
    const { kinds, name, multiple } = chooser
    const isSave = name !== undefined
    /** Where a typed path without a root begins. */
    let folder = chooser.start
    let listed = { path: folder, entries: [] as FolderEntry[] }
    let latestLoad = 0
    let selected: string[] = []
    const path = make('input', {
      ariaLabel: dialogText('path'),
      spellcheck: false,
      autofocus: true,
    })
    const list = make('ul', { role: 'listbox', ariaLabel: dialogText('files') })

    const answer = (paths: string[] | null) => {
      close()
      resolve(paths)
    }
    const accept = async () => {
      if (!path.value) return
      const chosen = selected.length > 1 ? selected : [typedPath(folder, path.value)]
      const found =
        kinds && (await Promise.all(chosen.map((one) => callService('kindOfPath', one))))
      if (!found?.some((kind) => !kind || !kinds?.includes(kind))) answer(chosen)
      else if (found.length === 1 && found[0] === 'folder') void enter(chosen[0]!)
      else path.ariaInvalid = 'true'
    }

    const select = (item: HTMLElement, target: string, adds = false) => {
      const takesBack = adds && selected.length > 1 && selected.includes(target)
      if (!adds) for (const other of list.children) other.ariaSelected = 'false'
      selected = adds ? selected.filter((one) => one !== target) : []
      if (!takesBack) selected.push(target)
      item.ariaSelected = String(!takesBack)
      path.value = selected.at(-1)!
      path.ariaInvalid = null
    }
    const row = ({ name, isFolder }: FolderEntry) => {
      const target = join(listed.path, name)
      const label = isFolder ? `${name}${separator}` : name
      const item = make('li', { role: 'option', ariaLabel: name }, label)
      const adds = ({ ctrlKey, metaKey, shiftKey }: MouseEvent) =>
        multiple && (ctrlKey || metaKey || shiftKey)
      item.addEventListener('click', (event) => {
        if (!(isSave && isFolder)) select(item, target, adds(event))
      })
      item.addEventListener('dblclick', (event) => {
        // Whoever adds a file and takes it back at once is still choosing.
        if (!adds(event)) void (isFolder ? enter(target) : accept())
      })
      return item
    }
    /** Lists what may be chosen, or leads there, and has the typed letters in its name. */
    const draw = (typed = '') => {
      const entries = listed.entries.filter(
        (entry) =>
          (entry.isFolder || kinds?.includes('file') !== false) &&
          isShown(entry, chooser.filters) &&
          foldText(entry.name).includes(foldText(typed)),
      )
      list.replaceChildren(row({ name: '..', isFolder: true }), ...entries.map(row))
    }
    const load = async (target: string): Promise<boolean> => {
      const turn = ++latestLoad
      const found = await callService('listFolder', target).catch(() => null)
      if (!found || turn !== latestLoad) return false
      listed = found
      return true
    }
    /** What is typed next replaces the offered name, but for its ending. */
    const offer = (offered: string) => {
      const start = join(folder, '')
      if (path.value === start + offered) return
      path.value = start + offered
      const stem = offered.replace(/\.[^.]*$/, '')
      path.setSelectionRange(start.length, start.length + stem.length)
    }
    const enter = async (target: string) => {
      const before = path.value
      if (!(await load(target))) return
      folder = listed.path
      selected = []
      // What was typed meanwhile stays.
      if (path.value === before) offer(isSave ? splitPath(before)[1] || name : '')
      draw()
    }
    const narrow = async () => {
      selected = []
      path.ariaInvalid = null
      if (isSave) return
      const [parent, typed] = splitPath(typedPath(folder, path.value))
      if (parent === join(listed.path, '') || (await load(parent))) draw(typed)
    }

    // A click takes the focus off the field, which answers to Enter, the arrows and what is typed.
    list.addEventListener('click', () => path.focus())
    path.addEventListener('input', narrow)
    path.addEventListener('keydown', (event) => {
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
      if (event.key !== 'Enter' && !step) return
      // The button that opened the dialog has the focus again, and would be pressed.
      event.preventDefault()
      if (!step) return void accept()
      const items = [...list.children] as HTMLElement[]
      const item = items[items.findIndex(({ ariaSelected }) => ariaSelected === 'true') + step]
      item?.click()
      item?.scrollIntoView({ block: 'nearest' })
    })
    const close = openFrame(
      chooser.title,
      () => answer(null),
      path,
      list,
      make(
        'footer',
        {},
        make('button', { textContent: dialogText('cancel'), onclick: () => answer(null) }),
        make('button', { textContent: chooser.button, className: 'default', onclick: accept }),
      ),
    )
    offer(name ?? '')
    void enter(folder)
  })
}

export function showOpenDialog({
  options,
}: Pick<Dialogs['open'], 'options'>): Promise<Dialogs['open']['answer']> {
  const properties = options.properties ?? ['openFile']
  const takesFolders = properties.includes('openDirectory')
  const takesFiles = !takesFolders || properties.includes('openFile')
  return choose({
    title:
      options.title || (takesFiles ? dialogText('openFileTitle') : dialogText('openFolderTitle')),
    start: options.start,
    button: options.buttonLabel || dialogText('open'),
    filters: options.filters,
    kinds: [...(takesFolders ? ['folder' as const] : []), ...(takesFiles ? ['file' as const] : [])],
    multiple: properties.includes('multiSelections'),
  })
}

export async function showSaveDialog({
  options,
}: Pick<Dialogs['save'], 'options'>): Promise<Dialogs['save']['answer']> {
  const name = options.defaultPath?.split(/[\\/]/).pop() ?? ''
  const paths = await choose({
    title: options.title || dialogText('saveFileTitle'),
    start: options.start,
    button: options.buttonLabel || dialogText('save'),
    filters: options.filters,
    name,
  })
  return paths?.[0] ?? null
}
