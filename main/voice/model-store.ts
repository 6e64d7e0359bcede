import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { VoiceModelManifest } from '../../shared/types/voice'
import { parseRecord } from '../../shared/values'
import { getGuiDataPath } from '../base/data-dir'
import { writeStoreFile } from '../base/store-file'

/** A model is installed exactly when its folder holds this file. */
const MANIFEST = 'manifest.json'

export const getVoiceModelsDir = (): string => getGuiDataPath('speech-models')
export const getVoiceModelDir = (id: string): string => join(getVoiceModelsDir(), id)

/** Where downloads grow: on the models' own disk, so that a rename puts them in place. */
export const getIncomingDir = (): string => join(getVoiceModelsDir(), '.incoming')

async function readVoiceModelManifest(id: string): Promise<VoiceModelManifest | null> {
  const text = await readFile(join(getVoiceModelDir(id), MANIFEST), 'utf8').catch(() => '')
  const manifest = parseRecord(text)
  const isValid = typeof manifest?.id === 'string' && Array.isArray(manifest.files)
  return isValid ? (manifest as unknown as VoiceModelManifest) : null
}

export async function listInstalledVoiceModels(): Promise<VoiceModelManifest[]> {
  const names = await readdir(getVoiceModelsDir()).catch(() => [])
  const manifests = await Promise.all(names.map(readVoiceModelManifest))
  return manifests.filter((manifest) => manifest !== null)
}

export const writeVoiceModelManifest = (manifest: VoiceModelManifest, folder: string) =>
  writeStoreFile(join(folder, MANIFEST), JSON.stringify(manifest, null, 2))

export async function removeVoiceModel(id: string): Promise<void> {
  // First, so that half a model never counts as installed.
  await rm(join(getVoiceModelDir(id), MANIFEST), { force: true })
  await rm(getVoiceModelDir(id), { recursive: true, force: true })
}
