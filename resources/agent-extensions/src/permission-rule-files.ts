import { readFile, realpath, stat } from 'node:fs/promises'
import { dirname, join, relative, resolve } from 'node:path'
import { askOnce } from '../../../main/base/ask-once'
import {
  PERMISSION_RULES_FILE_NAME,
  validatePermissionRulesFile,
  WORKSPACE_RULES_DIR_NAME,
} from '../../../shared/settings/permission-rules'
import type { PermissionRule } from '../../../shared/types/permissions'
import { messageOf, parseJson } from '../../../shared/values'
import { linkAt } from './permission-paths'

const MAX_FILE_BYTES = 4 * 1024 * 1024
/** A disk that is asleep takes seconds to wake. */
const WAKE_MS = 10_000

/** A repository can hold a link to a file without end under this name. */
async function readText(path: string): Promise<string> {
  const stats = await stat(path)
  if (!stats.isFile() || stats.size > MAX_FILE_BYTES) throw new Error('no rules file')
  return readFile(path, 'utf8')
}

const WORKTREE_LINK = /^(.+)[\\/]\.git[\\/]worktrees[\\/][^\\/]+$/s

/** The folder of a project that one in a worktree stands for. */
export async function findOriginal(folder: string, top = folder): Promise<string | undefined> {
  try {
    const [, link = ''] = /^gitdir: (.+)/.exec(await readText(join(top, '.git'))) ?? []
    const project = WORKTREE_LINK.exec(resolve(await realpath(top), link))?.[1]
    return project && join(project, relative(top, folder))
  } catch (error) {
    const isFurtherUp = (error as NodeJS.ErrnoException).code === 'ENOENT' && dirname(top) !== top
    return isFurtherUp ? findOriginal(folder, dirname(top)) : undefined
  }
}

/** Of a worktree, its project's too: rules that nobody has committed lie only there. */
export async function ruleFiles(cwd: string) {
  const [workspace, project] = [cwd, await findOriginal(cwd)].map(
    (folder) => folder && join(folder, WORKSPACE_RULES_DIR_NAME, PERMISSION_RULES_FILE_NAME),
  )
  return { global: process.env.VELL_DESKTOP_PERMISSION_RULES_PATH, workspace, project }
}

export interface ReadRules {
  rules: PermissionRule[]
  /** What is wrong with each file that can't be understood: it is never taken for an empty list. */
  problems: string[]
}

const askText = askOnce(readText)

async function readRules(path: string | undefined, mayAllow: boolean): Promise<ReadRules> {
  if (!path) return { rules: [], problems: [] }
  try {
    // The project's drive may be away while the worktree's is there.
    const text = await askText(path).inTime(WAKE_MS)
    if (text === undefined) throw new Error('no answer')
    const { rules } = validatePermissionRulesFile(parseJson(text))
    return { rules: rules.filter(({ action }) => mayAllow || action === 'deny'), problems: [] }
  } catch (error) {
    // The folder that a link leads to may be away for now, and the rules with it.
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT' && !linkAt(path)
    return { rules: [], problems: isMissing ? [] : [`${path}: ${messageOf(error)}`] }
  }
}

async function readAll(...files: Parameters<typeof readRules>[]): Promise<ReadRules> {
  const read = await Promise.all(files.map((file) => readRules(...file)))
  return {
    rules: read.flatMap(({ rules }) => rules),
    problems: read.flatMap(({ problems }) => problems),
  }
}

/** The rules in force. What a workspace allows counts only once the user trusts it. */
export async function readEffectiveRules(cwd: string): Promise<ReadRules> {
  const { global, workspace, project } = await ruleFiles(cwd)
  const trusted = process.env.VELL_DESKTOP_WORKSPACE_TRUSTED === '1'
  return readAll([global, true], [workspace, trusted], [project, false])
}

/** What a repository of a linked task forbids within itself. */
export async function readDenyRules(repository: string): Promise<ReadRules> {
  const { workspace, project } = await ruleFiles(repository)
  return readAll([workspace, false], [project, false])
}
