import type { PermissionRule } from '../../../shared/types/permissions'
import { slashes } from './permission-paths'
import type { PlacedRule } from './permission-places'
import type { Subject } from './permission-subject'

export type Verdict = 'allow' | 'ask' | 'deny'

export const LOOKING = new Set(['read', 'grep', 'find', 'ls', 'glob'])
/** They reach nobody but the user and the team that the user started. */
const TALKING = new Set(['ask_user', 'suggest_next_steps', 'team_inbox', 'team_task_chain'])
const EDITING = new Set(['edit', 'write'])

const LOOKING_COMMAND =
  /^(?:ls|pwd|cat|head|tail|wc|grep|stat|du|df|whoami|uname|which|echo)(?:\s|$)/
/** In plain characters only, since a quoted or expanded word could be an option that writes. */
const LOOKING_GIT = /^git (?:status|log|diff|show)(?!.* --(?:ou|ext))(?: [\w./:@^~=,+%-]+)*$/

/** Whether a pattern, in which `*` stands for any text, covers all of a text. */
export function matchesPattern(pattern: string, text: string): boolean {
  const [first = '', ...rest] = pattern.split('*')
  const last = rest.pop()
  if (last === undefined) return text === pattern
  if (!text.startsWith(first)) return false
  let position = first.length
  for (const piece of rest) {
    const found = text.indexOf(piece, position)
    if (found < 0) return false
    position = found + piece.length
  }
  return text.length - last.length >= position && text.endsWith(last)
}

/**
 * macOS stores "é" as two characters, "e" and an accent, where a keyboard writes one. Both are
 * tried, since "*prive*" fits only the first.
 */
function isCovered(patterns: string[], text: string): boolean {
  const composed = text.normalize()
  return patterns.some(
    (pattern) => matchesPattern(pattern, text) || matchesPattern(pattern.normalize(), composed),
  )
}

const forTool = (tool: string) => (rule: PermissionRule) =>
  matchesPattern(rule.tool.trim().toLowerCase(), tool.toLowerCase())

const coversAll = ({ match }: PermissionRule) => !match || match === '*'

const patternOf = ({ match = '' }: PermissionRule, { kind }: Subject) =>
  kind === 'path' ? slashes(match) : match

/** How rules begin that may be for all around a project. */
const FROM_OUTSIDE = /^(?:~|\.[\\/]+\.\.)/

/**
 * The full way to a worktree of ours, such as ~/.config/vell-desktop/worktrees/app/app-1. "*config*"
 * is not to deny all that lies there: a worktree counts as if it lay in the place of its project.
 */
export const OUR_WORKTREE = /^(?:[a-z]:)?\/.*?\/vell-desktop\/worktrees((?:\/[^/]+){1,2})/is
/** What follows the way to a worktree where another place is meant: "app-1-2" or "app-1/..". */
const LEADS_ELSEWHERE = /^(?:[\w-]|\/+\.\.)/

function isDenied(rule: PlacedRule, subject: Subject): boolean {
  if (coversAll(rule)) return true
  const { match = '', places = [] } = rule
  const { kind, denyForms, projects = [], heldBy = [], worktree, original } = subject
  // Some file systems know a file by its name in any letter case.
  const pattern = patternOf(rule, subject).toLowerCase()
  const patterns = [pattern]
  // "rm *" also means an `rm` that gets its arguments from elsewhere.
  if (kind === 'command' && pattern.endsWith(' *')) patterns.push(pattern.slice(0, -2))
  // Our worktrees lie in the home folder: a rule for all around them doesn't stop the work there.
  const isAround = FROM_OUTSIDE.test(match) && heldBy.some((folder) => isCovered(places, folder))
  if (projects.length > 0 && !isAround) patterns.push(...places)
  if (!denyForms) return true
  // A rule against the whole project leaves the work in its worktrees alone.
  const place = isCovered([pattern], `${original}/`) ? undefined : original
  const toPlace = (way: string) => way.replace(OUR_WORKTREE, (_, name) => place || name)
  const placed = (form: string) => {
    if (kind === 'path') return toPlace(form)
    if (!worktree) return form
    return form.replaceAll(worktree, (way, at: number) =>
      LEADS_ELSEWHERE.test(form.slice(at + way.length)) ? way : toPlace(way),
    )
  }
  const forms = match.startsWith('*') ? denyForms.map(placed) : denyForms
  return forms.some((form) => isCovered(patterns, form))
}

function isAllowed(rules: PermissionRule[], subject: Subject): boolean {
  if (rules.some((rule) => coversAll(rule) || rule.match === subject.text)) return true
  if (subject.opaque || subject.allowForms.length === 0) return false
  return subject.allowForms.every((forms) =>
    rules.some((rule) => forms.some((form) => matchesPattern(patternOf(rule, subject), form))),
  )
}

function onlyLooks({ opaque, allowForms }: Subject): boolean {
  const parts = allowForms.flat()
  return (
    !opaque &&
    parts.length > 0 &&
    parts.every((part) => LOOKING_COMMAND.test(part) || LOOKING_GIT.test(part))
  )
}

/** What the mode says where no rule does. A tool or a mode it doesn't know leads to a question. */
function byMode(mode: string | undefined, tool: string, subject: Subject): Verdict {
  if (mode === 'trusted') return 'allow'
  if (LOOKING.has(tool) || TALKING.has(tool)) return 'allow'
  if (mode === 'plan-readonly') return 'deny'
  if (mode === 'ask-commands' && EDITING.has(tool)) return 'allow'
  if (mode === 'ask-edits' && tool === 'bash' && onlyLooks(subject)) return 'allow'
  return 'ask'
}

/** The strictest of what applies to all that a call touches. */
export function decide(
  mode: string | undefined,
  rules: PlacedRule[],
  tool: string,
  subjects: Subject[],
): Verdict {
  const applying = rules.filter(forTool(tool))
  const withAction = (action: string) => applying.filter((rule) => rule.action === action)
  const verdicts = subjects.map((subject) => {
    if (withAction('deny').some((rule) => isDenied(rule, subject))) return 'deny'
    if (subject.isRare || isAllowed(withAction('allow'), subject)) return 'allow'
    return byMode(mode, tool, subject)
  })
  return (['deny', 'ask'] as const).find((verdict) => verdicts.includes(verdict)) ?? 'allow'
}
