import { existsSync } from 'node:fs'
import { mkdir, readFile, realpath, writeFile } from 'node:fs/promises'
import { basename, dirname, join, normalize, resolve } from 'node:path'
import { t } from '../../shared/i18n'
import { changeWithGit, gitValue, hasCommit, runGit } from './run-git'
import { removeLinks } from './worktree-links'
import { findWorktreeLosses } from './worktree-losses'

const MAX_NAMED_LOSSES = 10

export interface GitWorktreeEntry {
  path: string
  head: string | null
  /** Null when HEAD is detached. */
  branch: string | null
  bare: boolean
}

const shortBranch = (ref: string) => ref.replace(/^refs\/heads\//, '')

/**
 * Of `git worktree list --porcelain`, which names the main working tree first. On
 * Windows, git writes `C:/a` for what Node calls `C:\a`.
 */
export function parseGitWorktrees(output: string, toNative = normalize): GitWorktreeEntry[] {
  const entries: GitWorktreeEntry[] = []
  let current: GitWorktreeEntry | undefined
  for (const line of output.split(/\r?\n/)) {
    if (!line.trim()) {
      current = undefined
      continue
    }
    const blank = line.indexOf(' ')
    const key = blank < 0 ? line : line.slice(0, blank)
    const value = blank < 0 ? '' : line.slice(blank + 1)
    if (key === 'worktree') {
      current = { path: toNative(value), head: null, branch: null, bare: false }
      entries.push(current)
    } else if (current) {
      if (key === 'HEAD') current.head = value || null
      else if (key === 'branch') current.branch = shortBranch(value) || null
      else if (key === 'bare') current.bare = true
    }
  }
  return entries
}

export async function listGitWorktrees(cwd: string): Promise<GitWorktreeEntry[]> {
  const { stdout } = await runGit(['worktree', 'list', '--porcelain'], cwd)
  return parseGitWorktrees(stdout.trim())
}

export const FALLBACK_SLUG = 'tab'

const foldLetters = (value: string) =>
  value
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()

export function slugifyWorktreePart(value: string): string {
  const slug = foldLetters(value)
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
  return slug || FALLBACK_SLUG
}

/** Whether the slug keeps every letter and digit. */
export const isSpelledBySlug = (value: string): boolean =>
  !/[\p{L}\p{M}\p{N}]/u.test(foldLetters(value).replace(/[a-z0-9]/g, ''))

export function worktreeTargetPath(worktreesDir: string, repoRoot: string, suffix: string): string {
  const slug = slugifyWorktreePart(basename(repoRoot))
  return join(worktreesDir, slug, `${slug}-${suffix}`)
}

export function worktreeBranchName(label: string, workspaceId: string): string {
  return `vell/${slugifyWorktreePart(label)}-${workspaceId.replace(/^ws-/, '')}`
}

interface NewWorktree {
  sourceCwd: string
  targetPath: string
  branch: string
}

/**
 * A new branch at the source checkout's commit; its uncommitted changes stay where they are. It tracks
 * no other branch, even where git is set up for that: a push would go there.
 */
export async function createGitWorktree(worktree: NewWorktree): Promise<void> {
  const { sourceCwd, targetPath, branch } = worktree
  if (!(await hasCommit(sourceCwd, 'HEAD'))) throw new Error(t('errors.git.noCommitYet'))
  const hadFolder = existsSync(targetPath)
  const hadBranch = await hasCommit(sourceCwd, `refs/heads/${branch}`)
  await mkdir(dirname(targetPath), { recursive: true })
  try {
    const add = ['worktree', 'add', '--no-track', '-b', branch, targetPath, 'HEAD']
    await changeWithGit(add, sourceCwd)
  } catch (error) {
    // A hook that fails, or a full disk, leaves a branch and often a folder behind.
    if (!hadFolder && !hadBranch) await discardNewWorktree(worktree).catch(() => {})
    throw error
  }
}

/** Takes back a worktree that nobody has worked in, whatever hooks put there. */
export async function discardNewWorktree({
  sourceCwd,
  targetPath,
  branch,
}: NewWorktree): Promise<void> {
  if (existsSync(targetPath)) {
    await removeLinks(targetPath)
    await changeWithGit(['worktree', 'remove', '--force', targetPath], sourceCwd)
  }
  await deleteMergedBranch(sourceCwd, branch)
}

/**
 * Leads a worktree to its repository again, which was moved. `git worktree repair` would take every
 * worktree that the repository lists; in a copy, those are the original's.
 */
export async function reconnectGitWorktree(worktreePath: string, repository: string) {
  const link = join(worktreePath, '.git')
  const former = (await readFile(link, 'utf8')).replace('gitdir: ', '').trim()
  if (existsSync(resolve(worktreePath, former))) return
  const commonDir = await gitValue(['rev-parse', '--git-common-dir'], repository)
  const gitDir = resolve(repository, commonDir, 'worktrees', basename(former))
  const listed = (await readFile(join(gitDir, 'gitdir'), 'utf8')).trim()
  const isListed = (await realpath(resolve(gitDir, listed))) === (await realpath(link))
  if (isListed) await writeFile(link, `gitdir: ${gitDir}\n`)
}

/** Fails while anything would be lost with the folder, which git itself sees only in part. */
export async function removeGitWorktree(repoRoot: string, worktreePath: string): Promise<void> {
  const losses = await findWorktreeLosses(worktreePath)
  if (losses.length > 0) {
    const named = losses.slice(0, MAX_NAMED_LOSSES).join(', ')
    throw new Error(`${worktreePath} holds what would be lost: ${named}`)
  }
  await removeLinks(worktreePath)
  await changeWithGit(['worktree', 'remove', worktreePath], repoRoot).catch((error) => {
    // Somebody may have removed it in a terminal.
    if (existsSync(worktreePath)) throw error
  })
}

export async function deleteMergedBranch(repoRoot: string, branch: string): Promise<void> {
  await changeWithGit(['branch', '-d', branch], repoRoot)
}
