import { isUtf8 } from 'node:buffer'
import { readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { resolve } from 'node:path'
import { WHOLE_TREE_CHANGE } from '../../shared/file-changes'
import { t } from '../../shared/i18n'
import type {
  FileChangeEvent,
  FileSearchResult,
  FileTreeNode,
  GitStatusEntry,
  GitStatusMap,
  ShownChanges,
  Versioned,
} from '../../shared/types/files'
import {
  type FileAction,
  isPathInsideWorkspace,
  refusal,
  resolveInsideWorkspace,
} from '../base/confinement'
import { expectAnswer } from '../base/silent-drive'
import { writeUserFile } from '../base/user-file'
import { discardPatches } from '../git/discard-changes'
import { watchGitHead } from '../git/head-watch'
import {
  readGitBranch,
  readGitPrefix,
  readGitStatus,
  readShownChanges,
  readStagedDiff,
  readUnstagedDiff,
} from '../git/working-changes'
import { searchContent, searchFiles } from './file-search'
import { buildTree } from './file-tree'
import { watchFolderTree } from './folder-watch'
import { type IgnoreRule, ignoreRule } from './ignore-rules'

const DEFAULT_TREE_DEPTH = 4
/** More would stop the page for minutes. */
const MAX_TEXT_MEGABYTES = 25
/** What git looks at too, to tell text from other files. */
const BINARY_CHECK_BYTES = 8000
const NAME_SEARCH_LIMIT = 50
const CONTENT_SEARCH_LIMIT = 30
const WATCH_DEPTH = 4
const WATCH_DEBOUNCE_MS = 250
const WATCH_POLL_MS = 50
const BLOCKED_WRITE_CODES = ['EPERM', 'EACCES', 'EBUSY']
const QUIET_WATCH_CODES = ['EPERM', 'EACCES', 'ENOENT']

type FileChangeListener = (event: FileChangeEvent) => void

const loggedWatchErrors = new Set<string>()

function logWatchError(folder: string, error: NodeJS.ErrnoException): void {
  const { code = '' } = error
  if (!QUIET_WATCH_CODES.includes(code)) {
    console.error('[FileService] watch error:', error)
    return
  }
  const key = `${folder}:${code}`
  if (loggedWatchErrors.has(key)) return
  loggedWatchErrors.add(key)
  console.warn(`[FileService] watch ${code} under ${folder} (further ${code} suppressed)`)
}

async function isOtherEncoding(path: string): Promise<boolean> {
  const bytes = await readFile(path).catch(() => null)
  return bytes !== null && !isUtf8(bytes)
}

/** Windows guards some folders against programs it doesn't know: say so, and what helps. */
function describeWriteError(error: unknown, path: string): unknown {
  const { code = '' } = error as NodeJS.ErrnoException
  if (process.platform !== 'win32' || !BLOCKED_WRITE_CODES.includes(code)) return error
  return new Error(t('errors.fs.blockedWrite', { path, code }))
}

/** One workspace's folder: its files and its git changes, and nothing outside it. */
export class FileService {
  private readonly isIgnored: IgnoreRule
  private stopDiskWatch: (() => void) | undefined
  private stopGitHeadWatch: (() => void) | undefined
  private isDiscarding = false

  constructor(
    readonly workspacePath: string,
    homePath = homedir(),
  ) {
    this.isIgnored = ignoreRule(resolve(workspacePath) === resolve(homePath))
  }

  async getFileTree(maxDepth = DEFAULT_TREE_DEPTH): Promise<FileTreeNode> {
    await expectAnswer(this.workspacePath)
    return buildTree(this.workspacePath, maxDepth, this.isIgnored)
  }

  async searchFiles(
    query: string,
    maxResults = NAME_SEARCH_LIMIT,
    signal?: AbortSignal,
  ): Promise<FileSearchResult[]> {
    await expectAnswer(this.workspacePath)
    return searchFiles(this.workspacePath, query, maxResults, this.isIgnored, signal)
  }

  async searchContent(
    query: string,
    maxResults = CONTENT_SEARCH_LIMIT,
    signal?: AbortSignal,
  ): Promise<FileSearchResult[]> {
    await expectAnswer(this.workspacePath)
    return searchContent(this.workspacePath, query, maxResults, this.isIgnored, signal)
  }

  async resolveInsideWorkspace(filePath: string, action: FileAction): Promise<string> {
    await expectAnswer(this.workspacePath)
    return resolveInsideWorkspace(this.workspacePath, filePath, action)
  }

  async readFileContent(filePath: string): Promise<string> {
    const path = await this.resolveInsideWorkspace(filePath, 'read')
    const stats = await stat(path)
    // Reading a pipe would wait for somebody to write into it.
    if (!stats.isFile()) throw new Error(t('errors.fileService.notText', { path }))
    if (stats.size > MAX_TEXT_MEGABYTES * 1024 * 1024) {
      throw new Error(t('errors.fileService.tooLarge', { path, limit: MAX_TEXT_MEGABYTES }))
    }
    const bytes = await readFile(path)
    if (bytes.subarray(0, BINARY_CHECK_BYTES).includes(0)) {
      throw new Error(t('errors.fileService.notText', { path }))
    }
    return bytes.toString('utf8')
  }

  async writeFileContent(filePath: string, content: string): Promise<void> {
    const path = await this.resolveInsideWorkspace(filePath, 'write')
    // The page was given this character in place of each byte that is no text.
    if (content.includes('\ufffd') && (await isOtherEncoding(path))) {
      throw new Error(t('errors.fileService.notUtf8', { path }))
    }
    try {
      await writeUserFile(path, content)
    } catch (error) {
      throw describeWriteError(error, path)
    }
  }

  async getGitStatus(): Promise<Map<string, GitStatusEntry>> {
    return (await readGitStatus(this.workspacePath)).value!
  }

  async getGitStatusChanges(known?: string): Promise<Versioned<GitStatusMap>> {
    const { version, value } = await readGitStatus(this.workspacePath, known)
    return { version, value: value && Object.fromEntries(value) }
  }

  getGitBranch(): Promise<string | null> {
    return readGitBranch(this.workspacePath)
  }

  getGitPrefix(): Promise<string> {
    return readGitPrefix(this.workspacePath)
  }

  async getFileDiff(filePath?: string): Promise<string> {
    this.checkDiffPath(filePath)
    return readUnstagedDiff(this.workspacePath, filePath)
  }

  async getStagedDiff(filePath?: string): Promise<string> {
    this.checkDiffPath(filePath)
    return readStagedDiff(this.workspacePath, filePath)
  }

  getShownChanges(isStaged: boolean, known?: string): Promise<Versioned<ShownChanges>> {
    return readShownChanges(this.workspacePath, isStaged, known)
  }

  async discardFileDiff(patches: readonly string[]): Promise<void> {
    if (this.isDiscarding) throw new Error(t('diff.discard.busy'))
    this.isDiscarding = true
    try {
      await discardPatches(this.workspacePath, patches)
    } finally {
      this.isDiscarding = false
    }
  }

  /** Tells of the last change of each burst. */
  startWatching(callback: FileChangeListener): void {
    this.stopWatching()
    let burst: NodeJS.Timeout | undefined
    const stop = watchFolderTree(this.workspacePath, {
      depth: WATCH_DEPTH,
      settleMs: WATCH_DEBOUNCE_MS,
      pollMs: WATCH_POLL_MS,
      isIgnored: this.isIgnored,
      onError: (error) => logWatchError(this.workspacePath, error),
      onChange: (event) => {
        clearTimeout(burst)
        burst = setTimeout(() => callback(event), WATCH_DEBOUNCE_MS)
      },
    })
    this.stopDiskWatch = () => {
      clearTimeout(burst)
      stop()
    }
  }

  stopWatching(): void {
    this.stopDiskWatch?.()
    this.stopDiskWatch = undefined
  }

  startGitWatching(callback: FileChangeListener): void {
    this.stopGitWatching()
    this.stopGitHeadWatch = watchGitHead(this.workspacePath, () => callback(WHOLE_TREE_CHANGE))
  }

  stopGitWatching(): void {
    this.stopGitHeadWatch?.()
    this.stopGitHeadWatch = undefined
  }

  /** Git itself would go as far as the repository reaches. */
  private checkDiffPath(filePath: string | undefined): void {
    if (filePath !== undefined && !isPathInsideWorkspace(this.workspacePath, filePath)) {
      throw refusal('read')
    }
  }
}
