import type { FileFilter } from 'electron'
import type { Dialogs, FolderEntry } from '../messages'
import { make, openFrame } from './dialog-frame'
import { callService } from './transport'

const separator = navigator.platform.startsWith('Win') ? '\\' : '/'
const join = (folder: string, name: string) =>
  folder.endsWith(separator) ? folder + name : folder + separator + name

/** A typed path may begin at the home folder; any other that has no root is meant from the folder shown. */
const typedPath = (folder: string, path: string) =>
  /^(?:[a-z]:|~)?[\\/]|^~$/i.test(path) ? path : join(folder, path)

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
  foldersOnly?: boolean
  /** What must stand at a chosen path. Without any, the path may be a new one. */
  kinds?: ('folder' | 'file')[]
  /** The chosen path is a new one, written into the field under the list. */
  name?: string
  multiple?: boolean
}

/** A plain file chooser: a path to type, a folder to walk through. Null when cancelled. */
function choose(chooser: Chooser): Promise<string[] | null> {
  return new Promise((resolve) => {
    let folder = chooser.start
    let selected: string[] = []
    const isSave = chooser.name !== undefined
    const proposed = () => (isSave ? join(folder, chooser.name ?? '') : folder)
    const path = make('input', {
      ariaLabel: 'Path',
      spellcheck: false,
      autofocus: true,
      value: proposed(),
    })
    const list = make('ul', { role: 'listbox', ariaLabel: 'Files' })

    const answer = (paths: string[] | null) => {
      close()
      resolve(paths)
    }
    const accept = async () => {
      const chosen = selected.length > 1 ? selected : [typedPath(folder, path.value)]
      if (!path.value) return
      if (!chooser.kinds) {
        answer(chosen)
        return
      }
      const found = await Promise.all(chosen.map((target) => callService('kindOfPath', target)))
      if (found.every((kind) => kind && chooser.kinds?.includes(kind))) answer(chosen)
      else if (chosen.length === 1 && found[0] === 'folder') void show(chosen[0]!)
      else path.ariaInvalid = 'true'
    }

    const select = (event: MouseEvent, item: HTMLLIElement, target: string) => {
      const adds = chooser.multiple && (event.ctrlKey || event.metaKey || event.shiftKey)
      if (!adds) {
        selected = []
        for (const other of list.children) other.ariaSelected = 'false'
      }
      selected.push(target)
      item.ariaSelected = 'true'
      path.value = target
    }
    const row = (entry: FolderEntry, target: string) => {
      const item = make(
        'li',
        { role: 'option', ariaLabel: entry.name },
        entry.isFolder ? `${entry.name}${separator}` : entry.name,
      )
      item.addEventListener('click', (event) => {
        if (!(isSave && entry.isFolder)) select(event, item, target)
      })
      item.addEventListener('dblclick', () => void (entry.isFolder ? show(target) : accept()))
      return item
    }
    const show = async (target: string) => {
      const before = path.value
      const found = await callService('listFolder', target).catch(() => null)
      if (!found) return
      folder = found.path
      selected = []
      // What was typed meanwhile stays.
      if (path.value === before) path.value = proposed()
      const entries = found.entries.filter(
        (entry) => (entry.isFolder || !chooser.foldersOnly) && isShown(entry, chooser.filters),
      )
      list.replaceChildren(
        row({ name: '..', isFolder: true }, join(folder, '..')),
        ...entries.map((entry) => row(entry, join(folder, entry.name))),
      )
    }
    path.addEventListener('input', () => {
      selected = []
      path.ariaInvalid = null
    })
    path.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter') return
      // The button that opened the dialog has the focus again, and would be pressed.
      event.preventDefault()
      void accept()
    })
    const close = openFrame(
      chooser.title,
      () => answer(null),
      path,
      list,
      make(
        'footer',
        {},
        make('button', { textContent: 'Cancel', onclick: () => answer(null) }),
        make('button', {
          textContent: chooser.button,
          className: 'default',
          onclick: () => void accept(),
        }),
      ),
    )
    void show(folder)
  })
}

export function showOpenDialog({
  options,
}: Pick<Dialogs['open'], 'options'>): Promise<Dialogs['open']['answer']> {
  const properties = options.properties ?? ['openFile']
  const takesFolders = properties.includes('openDirectory')
  const takesFiles = !takesFolders || properties.includes('openFile')
  const foldersOnly = !takesFiles
  return choose({
    title: options.title || (foldersOnly ? 'Open Folder' : 'Open File'),
    start: options.start,
    button: options.buttonLabel || 'Open',
    filters: options.filters,
    foldersOnly,
    kinds: [...(takesFolders ? ['folder' as const] : []), ...(takesFiles ? ['file' as const] : [])],
    multiple: properties.includes('multiSelections'),
  })
}

export async function showSaveDialog({
  options,
}: Pick<Dialogs['save'], 'options'>): Promise<Dialogs['save']['answer']> {
  const name = options.defaultPath?.split(/[\\/]/).pop() ?? ''
  const paths = await choose({
    title: options.title || 'Save File',
    start: options.start,
    button: options.buttonLabel || 'Save',
    filters: options.filters,
    name,
  })
  return paths?.[0] ?? null
}
