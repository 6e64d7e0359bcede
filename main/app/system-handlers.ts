import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { app, dialog, type OpenDialogOptions as NativeDialogOptions, shell } from 'electron'
import { t } from '../../shared/i18n'
import type { PathKind, SystemPathName } from '../../shared/types/system'
import { isRecord } from '../../shared/values'
import { check, isString } from '../base/arguments'
import { handle } from '../base/handle'
import { activityStatsStore } from '../sessions/activity/activity-stats'
import { isPreviewOutdated } from './preview-files'
import type { Services } from './services'

const PATH_NAMES: readonly SystemPathName[] = [
  'home',
  'appData',
  'userData',
  'temp',
  'desktop',
  'documents',
]

/** Only macOS has a dialog that takes files and folders alike. */
function dialogProperties(mode: 'directory' | 'either'): NativeDialogOptions['properties'] {
  if (mode === 'directory') return ['openDirectory']
  return process.platform === 'darwin' ? ['openFile', 'openDirectory'] : ['openFile']
}

function dialogTextOptions(options: unknown): Pick<NativeDialogOptions, 'title' | 'filters'> {
  if (!isRecord(options)) return {}
  const { title, filters } = options
  return {
    ...(isString(title) && { title }),
    ...(Array.isArray(filters) && { filters }),
  }
}

async function pathKind(path: unknown): Promise<PathKind> {
  const nothing = { exists: false, isDirectory: false }
  if (!isString(path) || !path.trim()) return nothing
  return stat(path).then(
    (found) => ({ exists: true, isDirectory: found.isDirectory() }),
    () => nothing,
  )
}

export function registerSystemHandlers({
  approvedAttachmentPaths,
  workspaceManager,
}: Services): void {
  handle('system:open-dialog', async (options) => {
    const mode = isRecord(options) && options.mode === 'either' ? 'either' : 'directory'
    const { canceled, filePaths } = await dialog.showOpenDialog({
      ...dialogTextOptions(options),
      properties: dialogProperties(mode),
    })
    return canceled ? null : (filePaths[0] ?? null)
  })
  handle('system:open-attachment-dialog', async (options) => {
    const { canceled, filePaths } = await dialog.showOpenDialog({
      ...dialogTextOptions(options),
      defaultPath: workspaceManager.getActiveWorkspace()?.path,
      properties: ['openFile', 'multiSelections'],
    })
    if (canceled) return []
    for (const path of filePaths) approvedAttachmentPaths.add(resolve(path))
    return filePaths
  })
  handle('system:get-path', (name) => {
    check(isString(name), 'name must be a string')
    check(PATH_NAMES.includes(name), `Invalid path name: ${name}`)
    return app.getPath(name)
  })
  handle('system:path-kind', pathKind)
  handle('system:preview-outdated', isPreviewOutdated)
  handle('system:open-external', (url) => {
    check(isString(url), 'url must be a string')
    check(/^https?:\/\//.test(url), t('errors.system.externalUrlHttpOnly'))
    return shell.openExternal(url)
  })
  handle('system:get-version', () => app.getVersion())
  handle('activity:get-stats', () => activityStatsStore.computeStats())
}

/** Nothing is fetched: the answer is always the running version. */
export function registerUpdateHandlers(): void {
  handle('update:check', () => {
    const version = app.getVersion()
    return { updateAvailable: false, currentVersion: version, latestVersion: version, url: '' }
  })
}
