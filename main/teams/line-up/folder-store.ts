import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isTeamId, isTimeOfSave } from '../../../shared/teams/role-rules'
import { cutText } from '../../../shared/text/cut-text'
import type { TeamStoreProblem } from '../../../shared/types/teams'
import { isRecord, parseJson } from '../../../shared/values'
import { exists, isMissing } from '../../base/exists'
import { setAsideSync, writeStoreFile } from '../../base/store-file'

interface Named {
  id: string
  name: string
  description: string
}

/** More than can be saved, so that the editor still finds fault with it. */
const MAX_TEXT_LENGTH = 1000

export interface StoredItems<Item> {
  items: Item[]
  problems: TeamStoreProblem[]
}

/** Items that are a folder each, named by their id, with a JSON file in it. */
export interface FolderKind<Item> {
  fileName: string
  /** What it is called in the codes of its problems, such as "Role". */
  noun: 'Role' | 'Squad'
  normalize(raw: unknown): Item
}

async function readItem<Item extends Named>(
  dir: string,
  id: string,
  { fileName, noun, normalize }: FolderKind<Item>,
): Promise<Item | { code: string }> {
  if (!isTeamId(id)) return { code: `invalid${noun}Directory` }
  try {
    const raw = parseJson(await readFile(join(dir, fileName), 'utf8'))
    if (!isRecord(raw) || raw.version !== 1) return { code: 'unsupportedVersion' }
    const item = normalize(raw)
    const [name, description] = [item.name, item.description].map((text) =>
      cutText(text, MAX_TEXT_LENGTH),
    ) as [string, string]
    return { ...item, id, name, description }
  } catch (error) {
    return { code: isMissing(error) ? `missing${noun}File` : `invalid${noun}File` }
  }
}

/** By name; folders that can't be read are named, and hide nobody else. */
export async function listFolders<Item extends Named>(
  root: string,
  kind: FolderKind<Item>,
): Promise<StoredItems<Item>> {
  const entries = await readdir(root, { withFileTypes: true }).catch((error) => {
    if (isMissing(error)) return []
    throw error
  })
  const items: Item[] = []
  const problems: TeamStoreProblem[] = []
  for (const entry of entries) {
    if (!entry.isDirectory()) continue
    const dir = join(root, entry.name)
    const read = await readItem(dir, entry.name, kind)
    if ('code' in read) problems.push({ dir, code: read.code })
    else items.push(read)
  }
  const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' })
  return { items: items.sort((a, b) => compare(a.name, b.name)), problems }
}

/** Null when there is none, or none that can be read. */
export async function readFolder<Item extends Named>(
  root: string,
  id: string,
  kind: FolderKind<Item>,
): Promise<Item | null> {
  const read = await readItem(join(root, id), id, kind)
  return 'code' in read ? null : read
}

const contentOf = (version: unknown) =>
  JSON.stringify(version, (field, value) => (isTimeOfSave(field) ? undefined : value))

/** Whether a save would replace what its sender has not seen. Who doesn't say what he saw may do so. */
export const isOutdated = (seen: unknown, stored: unknown): boolean =>
  seen !== undefined && contentOf(seen) !== contentOf(stored)

/**
 * Writes the item's file after those beside it. An item that stands there but can't be read, so that
 * nobody has seen what it holds, is kept with them; of a new one that can't be written nothing stays.
 */
export async function writeItem<Item extends Named>(
  root: string,
  item: Item,
  kind: FolderKind<Item>,
  beside: Record<string, string> = {},
): Promise<void> {
  const dir = join(root, item.id)
  const path = join(dir, kind.fileName)
  const isNew = !(await exists(dir))
  try {
    const isUnreadable = 'code' in (await readItem(dir, item.id, kind))
    for (const [name, text] of Object.entries(beside)) {
      const file = join(dir, name)
      // Whoever has it open in an editor isn't told of a change that is none.
      if ((await readFile(file, 'utf8').catch(() => null)) === text) continue
      if (isUnreadable) setAsideSync(file)
      await writeStoreFile(file, text)
    }
    if (isUnreadable) setAsideSync(path)
    await writeStoreFile(path, `${JSON.stringify(item, null, 2)}\n`)
  } catch (error) {
    if (isNew) await rm(dir, { recursive: true, force: true }).catch(() => {})
    throw error
  }
}

/** True when there was one to delete. */
export async function deleteFolder(root: string, id: string): Promise<boolean> {
  const folder = join(root, id)
  if (!isTeamId(id) || !(await exists(folder))) return false
  await rm(folder, { recursive: true })
  return true
}
