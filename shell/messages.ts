import type { MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from 'electron'

/** Where the page calls in, and where it is called. */
export const BINDING = '__shellSend'
export const RECEIVER = '__shellReceive'

/** The files whose paths the page wants to know, by this name in its scope. */
export const PICKED_FILES = '__shellFiles'

/** The application's own schemes, as paths of the page's origin. */
export const SCHEME_PATH = '/.scheme/'
export const STREAM_PATH = '/.stream/'
export const STREAM_HEADER = 'x-shell-stream'

/** Where the page fetches messages that are too heavy to be handed to it. */
export const PARCEL_PATH = '/.parcel/'

export interface FolderEntry {
  name: string
  isFolder: boolean
}

export type PathKind = 'folder' | 'file'

/** What a dialog in the page shows, and what it hands back. */
export interface Dialogs {
  message: { options: MessageBoxOptions; answer: { response: number; checkboxChecked: boolean } }
  open: { options: OpenDialogOptions & { start: string }; answer: string[] | null }
  save: { options: SaveDialogOptions & { start: string }; answer: string | null }
  replace: { options: { name: string; path: string }; answer: boolean }
}

export interface GuestRequest {
  src: string
  partition: string
  plugins: boolean
}

/** The page's services, answered by the main process. */
export interface Services {
  listFolder(path: string): Promise<{ path: string; entries: FolderEntry[] }>
  /** Null where nothing is. */
  kindOfPath(path: string): Promise<PathKind | null>
  pathsOfFiles(count: number): Promise<string[]>
  attachGuest(request: GuestRequest): Promise<{ url: string; sandbox: string | null } | null>
}

export type FromPage =
  | { type: 'invoke'; id: number; channel: string; args: unknown[]; holes: number[] }
  | { type: 'send'; channel: string; args: unknown[]; holes: number[] }
  | { type: 'service'; id: number; name: keyof Services; args: unknown[] }
  | { type: 'dialog'; id: number; answer: unknown }
  | { type: 'accelerator'; index: number }
  | { type: 'open-window'; url: string; frameName: string; features: string }
  | { type: 'focus'; focused: boolean }
  | { type: 'visibility'; visible: boolean }
  | { type: 'notification'; id: number; event: 'click' | 'close' | 'show' | 'error' }

export interface Accelerator {
  key: string
  ctrl: boolean
  shift: boolean
  alt: boolean
  meta: boolean
}

/** A text, or the parcels that hold its pieces. */
export type Packed = string | number[]

export interface LongText {
  /** The rest follows on the whole long text before it. */
  continues: boolean
  rest: Packed
}

/** Messages for the page as JSON, in which `{ [TEXT]: 0 }` stands for the first of the long texts. */
export interface Delivery {
  json: Packed
  texts: LongText[]
}

/** No tool or document has such a key. */
export const TEXT = '\0text'

export type ToPage =
  | { type: 'push'; channel: string; args: unknown[] }
  | { type: 'reply'; id: number; value?: unknown; error?: string }
  | { type: 'dialog'; id: number; kind: keyof Dialogs; options: unknown }
  | { type: 'accelerators'; accelerators: (Accelerator | null)[] }
  | { type: 'notification'; id: number; title: string; options: NotificationOptions }
  | { type: 'close-notification'; id: number }
