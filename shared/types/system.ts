export interface I18nEnvironment {
  systemLanguages: string[]
  pseudoLanguageEnabled: boolean
}

export interface FileFilter {
  name: string
  extensions: string[]
}

export interface OpenDialogOptions {
  title?: string
  filters?: FileFilter[]
  mode?: 'directory' | 'either'
}

export interface PathKind {
  exists: boolean
  isDirectory: boolean
}

export type SystemPathName = 'home' | 'appData' | 'userData' | 'temp' | 'desktop' | 'documents'

export interface UpdateInfo {
  updateAvailable: boolean
  currentVersion: string
  latestVersion: string
  url: string
}

/** How a dialog ended for the user: done, dismissed or failed. */
export type DialogResult<Done extends object = object> =
  | ({ ok: true } & Done)
  | { ok: false; canceled: true }
  | { ok: false; canceled?: undefined; error: string }

/** An action that answers its failure instead of raising it. */
export type ActionResult<Done extends object = object> =
  ({ ok: true } & Done) | { ok: false; error: string }
