import { readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { visibleName } from '../../../shared/text/visible-text'
import { changeExcerpt } from './change-excerpt'
import type { AgentApi, AgentContext, ToolRequest } from './interface'
import { decide, LOOKING, OUR_WORKTREE, type Verdict } from './permission-decision'
import { slashes, systemTarget } from './permission-paths'
import { withPlaces } from './permission-places'
import { findOriginal, readDenyRules, readEffectiveRules, ruleFiles } from './permission-rule-files'
import { type Subject, subjectsOf } from './permission-subject'
import { mappedRepositories, repoMapPath } from './repo-map'
import { promptText } from './texts'

const REFUSED = 'The user did not allow this. Ask how to go on, or find another way.'
const DENIED = 'The permission rules or the permission mode of the user forbid this.'
const NOBODY = 'This needs the consent of the user, and nobody is there to ask.'

const place = (path: string) => slashes(systemTarget(resolve(path))).toLowerCase()

function changedPaths(tool: string, subjects: Subject[]): string[] {
  if (LOOKING.has(tool)) return []
  return subjects.flatMap(({ targets = [] }) => targets).map((target) => target.toLowerCase())
}

/**
 * Git's settings and hooks, and what shells and tools read when they start, name programs to run: to
 * write there is to run a command, be it that the application only looks at the project's changes.
 */
function namesPrograms(targets: string[]): boolean {
  const home = place(homedir())
  return targets.some(
    (target) =>
      target.split('/').includes('.git') ||
      (dirname(target) === home && basename(target).startsWith('.')) ||
      target.startsWith(`${home}/.config/git/`),
  )
}

/** Each may be a link to where it really lies. */
function filesIn(folder: string | undefined): string[] {
  try {
    return folder ? readdirSync(folder).map((name) => join(folder, name)) : []
  } catch {
    return []
  }
}

/**
 * An agent that could write its own rules would need no consent for anything. The settings and
 * the list of trusted folders, which lie beside the global rules, are no different, nor are we.
 */
async function changesRules(targets: string[], cwd: string): Promise<boolean> {
  if (targets.length === 0) return false
  const linked = mappedRepositories().map(({ workPath }) => ruleFiles(workPath))
  const [own, ...others] = await Promise.all([ruleFiles(cwd), ...linked])
  const { global } = own
  const rules = [own, ...others].flatMap(Object.values)
  const settings = filesIn(global && dirname(global))
  const files = [repoMapPath(), ...rules, ...settings].map((file) => file && place(file))
  const settingsFolder = global && place(dirname(global))
  const localesFolder = process.env.VELL_DESKTOP_LOCALES_DIR
  const extensionsFolder = localesFolder && dirname(place(localesFolder))
  return targets.some(
    (target) =>
      files.includes(target) ||
      // The one of a worktree leads to its project's rules.
      basename(target) === '.git' ||
      dirname(target) === settingsFolder ||
      (extensionsFolder && target.startsWith(`${extensionsFolder}/`)),
  )
}

async function judge(
  name: string,
  subjects: Subject[],
  cwd: string,
): Promise<{ verdict: Verdict; reason?: string }> {
  const mode = process.env.VELL_DESKTOP_PERMISSION_MODE
  const { rules: inForce, problems } = await readEffectiveRules(cwd)
  const rules = await withPlaces(inForce, subjects)
  for (const repository of new Set(subjects.flatMap((subject) => subject.repositories ?? []))) {
    const local = await readDenyRules(repository)
    const inside = subjects.filter((subject) => subject.repositories?.includes(repository))
    const denying = await withPlaces(local.rules, inside)
    if (decide('trusted', denying, name, inside) === 'deny') return { verdict: 'deny' }
    problems.push(...local.problems)
  }
  if (problems.length > 0) {
    // Nobody knows what a broken file was to forbid: what the others leave open needs consent.
    const denying = rules.filter(({ action }) => action === 'deny')
    const isDenied = decide(mode, denying, name, subjects) === 'deny'
    return { verdict: isDenied ? 'deny' : 'ask', reason: problems[0] }
  }
  const verdict = decide(mode, rules, name, subjects)
  if (verdict !== 'allow' || mode === 'trusted') return { verdict }
  const targets = changedPaths(name, subjects)
  // What the user's rules allow needs no question; a mode alone allows less.
  const isAllowedByRule = decide('ask-edits', rules, name, subjects) === 'allow'
  const guarded = (await changesRules(targets, cwd)) || (!isAllowedByRule && namesPrograms(targets))
  return { verdict: guarded ? 'ask' : 'allow' }
}

/** A command has no target, so the worktree that it runs in counts. */
async function withOriginal(subject: Subject, cwd: string): Promise<Subject> {
  const [worktree] = OUR_WORKTREE.exec(subject.targets?.at(-1) ?? slashes(cwd)) ?? []
  if (!worktree) return subject
  const original = slashes((await findOriginal(worktree)) ?? '').toLowerCase()
  return { ...subject, worktree: worktree.toLowerCase(), original }
}

async function check(
  { name, input }: ToolRequest,
  { cwd, ui }: AgentContext,
): Promise<string | undefined> {
  const repositories = mappedRepositories().map(({ workPath }) => workPath)
  const subjects = await Promise.all(
    subjectsOf(input, cwd, repositories).map((subject) => withOriginal(subject, cwd)),
  )
  const { verdict, reason } = await judge(name, subjects, cwd)
  if (verdict === 'allow') return undefined
  if (verdict === 'deny') return DENIED
  if (!ui) return NOBODY
  const { title, message } = promptText(name, subjects, changeExcerpt(input, cwd))
  const body = reason ? `${message}\n\n${visibleName(reason)}` : message
  return (await ui.confirm(title, body)) ? undefined : REFUSED
}

/** Holds every tool call against the user's permission mode and rules. */
export default function permissions(agent: AgentApi): void {
  agent.beforeTool(check)
}
