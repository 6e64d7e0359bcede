import { mkdir, open, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { t } from '../../shared/i18n'
import type { VoicePrecision } from '../../shared/types/settings'
import type { VoiceDownloadProgress, VoiceModel } from '../../shared/types/voice'
import { nameFullDisk } from '../base/full-disk'
import { swapFolder } from '../base/swap-folder'
import { type HubOptions, listRepoFilesFromHub, readRepoFile } from './hub'
import { requiredVoiceModelFiles, selectVoiceModelFiles } from './model-files'
import { getIncomingDir, getVoiceModelDir, writeVoiceModelManifest } from './model-store'

export const NO_PROGRESS: VoiceDownloadProgress = {
  completedFiles: 0,
  totalFiles: 0,
  receivedBytes: 0,
  totalBytes: null,
  currentFile: '',
}

export interface DownloadOptions extends HubOptions {
  /** Before each file and after it. */
  onProgress(progress: VoiceDownloadProgress): void
}

/** What is installed keeps working until the new files are all there. One call a model at a time. */
export async function downloadVoiceModel(
  { id, engine, repo }: VoiceModel,
  precision: VoicePrecision,
  options: DownloadOptions,
): Promise<void> {
  const sizes = await listRepoFilesFromHub(repo, options)
  const files = selectVoiceModelFiles(engine, precision, [...sizes.keys()])
  if (files.length === 0) throw new Error(t('errors.voice.noFiles', { model: id, precision }))
  const missing = requiredVoiceModelFiles(engine, precision).find((file) => !sizes.has(file))
  if (missing) throw new Error(t('errors.voice.missingFile', { repo, file: missing }))

  const work = join(getIncomingDir(), id)
  const fresh = join(work, 'new')
  const clear = () => rm(work, { recursive: true, force: true })
  await clear()
  try {
    const progress = { ...NO_PROGRESS, totalFiles: files.length }
    for (const file of files) {
      progress.currentFile = file
      options.onProgress({ ...progress })
      const path = join(fresh, file)
      const content = readRepoFile(repo, file, sizes.get(file) ?? 0, options)
      progress.receivedBytes += await store(path, content).catch(nameFullDisk(path))
      progress.completedFiles += 1
      options.onProgress({ ...progress })
    }
    const installedAt = new Date().toISOString()
    await writeVoiceModelManifest({ id, precision, repo, files, installedAt }, fresh)
    options.signal.throwIfAborted()
    swapFolder(fresh, getVoiceModelDir(id), join(work, 'old'))
  } finally {
    await clear().catch(() => {})
  }
}

/** Writes each chunk before it takes the next, and answers the size. */
async function store(path: string, content: AsyncIterable<Uint8Array>): Promise<number> {
  await mkdir(dirname(path), { recursive: true })
  const file = await open(path, 'w')
  try {
    for await (const chunk of content) await file.appendFile(chunk)
    await file.sync()
    return (await file.stat()).size
  } finally {
    await file.close()
  }
}
