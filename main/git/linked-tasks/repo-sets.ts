import { randomInt } from 'node:crypto'
import { existsSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { describeRepoSetDraftProblem, repoSetDraftProblem } from '../../../shared/git/repo-sets'
import { t } from '../../../shared/i18n'
import { inTurn } from '../../../shared/in-turn'
import { pathGroupKey } from '../../../shared/paths'
import type { RepoFolder, RepoSet, RepoSetDraft, RepoSetMember } from '../../../shared/types/git'
import { isRecord, parseJson } from '../../../shared/values'
import { appLog } from '../../base/app-log'
import { isString } from '../../base/arguments'
import { BackedUpFile, type Parsed } from '../../base/backed-up-file'
import { getGuiDataPath } from '../../base/data-dir'
import { expectAnswer } from '../../base/silent-drive'
import { inspectGitRepository } from '../repository'
import { gitValue, isMissingRepositoryError } from '../run-git'

const REPO_SETS_FILE = 'repo-sets.json'
const REPO_SETS_FILE_VERSION = 1

/** The working tree that a folder belongs to. */
export async function inspectRepoFolder(path: string): Promise<RepoFolder> {
  await expectAnswer(path)
  if (!existsSync(path)) throw new Error(t('repoSets.errors.folderMissing', { path }))
  try {
    const topLevel = resolve(await gitValue(['rev-parse', '--show-toplevel'], path))
    return { path: topLevel, name: basename(topLevel) }
  } catch (cause) {
    if (!isMissingRepositoryError(cause)) throw cause
    throw new Error(t('repoSets.errors.notGitRepository', { path }), { cause })
  }
}

function validateRepoSetDraft(draft: RepoSetDraft): RepoSetDraft {
  const name = draft.name.trim()
  const members = draft.members.map((member) => ({ ...member, name: member.name.trim() }))
  const problem = repoSetDraftProblem(name, members)
  if (problem) throw new Error(describeRepoSetDraftProblem(problem))
  const folders = new Set<string>()
  for (const { sourcePath } of members) {
    const key = pathGroupKey(resolve(sourcePath))
    if (folders.has(key)) {
      throw new Error(t('repoSets.errors.duplicateFolder', { path: sourcePath }))
    }
    folders.add(key)
  }
  return { ...(draft.id && { id: draft.id }), name, members }
}

/** The draft with each folder resolved to its working tree; no repository may be in it twice. */
async function resolveRepoSetDraft(draft: RepoSetDraft): Promise<RepoSetDraft> {
  const checked = validateRepoSetDraft(draft)
  const repositories = new Set<string>()
  const members: RepoSetMember[] = []
  for (const { name, sourcePath, role } of checked.members) {
    const { path } = await inspectRepoFolder(sourcePath)
    const { repoRoot } = await inspectGitRepository(path)
    const key = pathGroupKey(resolve(repoRoot))
    if (repositories.has(key)) throw new Error(t('repoSets.errors.sameRepository', { name }))
    repositories.add(key)
    members.push({ name, sourcePath: path, role })
  }
  return { ...checked, members }
}

export function isRepoSetMember(value: unknown): value is RepoSetMember {
  return (
    isRecord(value) &&
    isString(value.name) &&
    isString(value.sourcePath) &&
    (value.role === 'main' || value.role === 'linked')
  )
}

function isRepoSet(value: unknown): value is RepoSet {
  return (
    isRecord(value) &&
    isString(value.id) &&
    isString(value.name) &&
    typeof value.createdAt === 'number' &&
    typeof value.updatedAt === 'number' &&
    Array.isArray(value.members) &&
    value.members.every(isRepoSetMember)
  )
}

function parseRepoSets(text: string): Parsed<RepoSet[]> | undefined {
  try {
    const stored = parseJson(text)
    if (isRecord(stored) && Array.isArray(stored.sets)) {
      const content = stored.sets.filter(isRepoSet)
      return { content, isWhole: content.length === stored.sets.length }
    }
  } catch {
    // Not JSON: the backup may be.
  }
  return undefined
}

function newRepoSetId(now: number): string {
  const random = Array.from({ length: 6 }, () => randomInt(36).toString(36)).join('')
  return `rs-${now}-${random}`
}

/** The user's saved groups of repositories. A change counts once it is written. */
export class RepoSetStore {
  private sets: Promise<RepoSet[]> | undefined
  private opened: BackedUpFile<RepoSet[]> | undefined
  private readonly changeInTurn = inTurn()

  constructor(private readonly givenPath?: string) {}

  async list(): Promise<RepoSet[]> {
    return [...(await this.load())].sort((a, b) => a.name.localeCompare(b.name))
  }

  async get(id: string): Promise<RepoSet> {
    const found = (await this.load()).find((set) => set.id === id)
    if (!found) throw new Error(t('repoSets.errors.notFound'))
    return found
  }

  async save(draft: RepoSetDraft): Promise<RepoSet> {
    const { id, name, members } = await resolveRepoSetDraft(draft)
    return this.changeInTurn(async () => {
      const now = Date.now()
      const sets = await this.load()
      if (!id) {
        const created = { id: newRepoSetId(now), name, members, createdAt: now, updatedAt: now }
        await this.persist([...sets, created])
        return created
      }
      const updated = { ...(await this.get(id)), name, members, updatedAt: now }
      await this.persist(sets.map((set) => (set.id === id ? updated : set)))
      return updated
    })
  }

  delete(id: string): Promise<void> {
    return this.changeInTurn(async () =>
      this.persist((await this.load()).filter((set) => set.id !== id)),
    )
  }

  private get file(): BackedUpFile<RepoSet[]> {
    const path = this.givenPath ?? getGuiDataPath(REPO_SETS_FILE)
    this.opened ??= new BackedUpFile(path, parseRepoSets)
    return this.opened
  }

  private load(): Promise<RepoSet[]> {
    this.sets ??= this.file.read().then((sets) => sets ?? [])
    return this.sets
  }

  private async persist(sets: RepoSet[]): Promise<void> {
    try {
      await this.file.write(JSON.stringify({ version: REPO_SETS_FILE_VERSION, sets }, null, 2))
      this.sets = Promise.resolve(sets)
    } catch (error) {
      appLog.error('repo-sets', 'Failed to save repo-sets.json', error)
      throw error
    }
  }
}
