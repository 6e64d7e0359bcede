import { existsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, isAbsolute, join } from 'node:path'
import type {
  Dialog,
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from 'electron'
import { absolute } from './folders'
import type { Dialogs } from './messages'
import { BrowserWindow } from './window'

/** Dialogs come with or without a window to belong to. */
type Args<T> = [options: T] | [window: unknown, options: T]

function read<T>(args: Args<T>): { window: BrowserWindow | undefined; options: T } {
  const [first, second] = args
  if (second !== undefined) return { window: first as BrowserWindow, options: second as T }
  const window = BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows()[0]
  return { window, options: first as T }
}

async function ask<K extends keyof Dialogs>(
  kind: K,
  window: BrowserWindow | undefined,
  options: Dialogs[K]['options'],
): Promise<Dialogs[K]['answer'] | undefined> {
  return (await window?.webContents.ask(kind, options)) as Dialogs[K]['answer'] | undefined
}

const startFolder = (path: string | undefined, isFolder: boolean): string => {
  if (!path || !isAbsolute(path)) return homedir()
  return isFolder ? path : dirname(path)
}

/** Native dialogs ask by themselves before a file is written over. */
async function mayBeReplaced(path: string, window: BrowserWindow | undefined): Promise<boolean> {
  if (!existsSync(path)) return true
  return (await ask('replace', window, { name: basename(path), path })) ?? false
}

export const dialog = {
  async showMessageBox(...args: Args<MessageBoxOptions>): Promise<MessageBoxReturnValue> {
    const { window, options } = read(args)
    const { icon: _, signal: __, ...shown } = options
    const answer = await ask('message', window, shown)
    return answer ?? { response: options.cancelId ?? 0, checkboxChecked: false }
  },

  async showOpenDialog(...args: Args<OpenDialogOptions>): Promise<OpenDialogReturnValue> {
    const { window, options } = read(args)
    const start = startFolder(options.defaultPath, true)
    const paths = await ask('open', window, { ...options, start })
    return { canceled: !paths, filePaths: (paths ?? []).map(absolute) }
  },

  async showSaveDialog(...args: Args<SaveDialogOptions>): Promise<SaveDialogReturnValue> {
    const { window, options } = read(args)
    for (let defaultPath = options.defaultPath; ; ) {
      const answer = await ask('save', window, {
        ...options,
        defaultPath,
        start: startFolder(defaultPath, false),
      })
      if (!answer) return { canceled: true, filePath: '' }
      const filePath = absolute(answer)
      const isFolder = statSync(filePath, { throwIfNoEntry: false })?.isDirectory()
      if (!isFolder && (await mayBeReplaced(filePath, window))) return { canceled: false, filePath }
      defaultPath = isFolder ? join(filePath, basename(options.defaultPath ?? '')) : filePath
    }
  },

  showErrorBox(title: string, content: string): void {
    console.error(`${title}\n${content}`)
  },
} satisfies Pick<Dialog, 'showMessageBox' | 'showOpenDialog' | 'showSaveDialog' | 'showErrorBox'>
