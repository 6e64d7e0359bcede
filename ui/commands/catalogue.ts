import { SKILL_COMMAND_PREFIX, skillDisplayName } from '../../shared/extensions/skill-names'
import { foldText } from '../../shared/text/fold-text'
import { type Translate, t } from '../i18n'
import type { SlashCommand } from '../store/agent/settings'
import type { GuiCommand } from './actions'

export type { SlashCommand }

const BUILTIN_SOURCE = 'builtin'
const GROUP_SOURCES = ['skill', 'prompt', BUILTIN_SOURCE, 'extension'] as const
const OTHER_GROUP_ID = 'other'

type KnownSource = (typeof GROUP_SOURCES)[number]
type GroupId = KnownSource | typeof OTHER_GROUP_ID

const GROUP_LABELS = {
  skill: 'common.skills',
  prompt: 'commandGroups.prompts',
  builtin: 'commandGroups.commands',
  extension: 'commandGroups.extensions',
  other: 'commandGroups.other',
} as const

/** The lower, the better a command fits what was typed. */
export const MATCH_RANK = {
  exactCommand: 0,
  commandPrefix: 1,
  skillName: 2,
  commandName: 3,
  skillNameContains: 4,
  commandDescription: 5,
  skillDescription: 6,
} as const

export interface CommandGroup {
  id: GroupId
  label: string
  /** The best of them; a project can bring thousands. */
  items: SlashCommand[]
  /** How many are left out. */
  more: number
}

const isKnownSource = (source: string): source is KnownSource =>
  GROUP_SOURCES.some((known) => known === source)
const groupOf = (source: string): GroupId => (isKnownSource(source) ? source : OTHER_GROUP_ID)

const groupLabel = (id: GroupId, translate: Translate = t): string => translate(GROUP_LABELS[id])

export const commandSourceLabel = (source: string, translate: Translate = t): string =>
  isKnownSource(source) ? translate(`commandSources.${source}`) : source

export function commandDisplayName({ name, source }: SlashCommand): string {
  if (source === 'skill') return skillDisplayName(name)
  return source === BUILTIN_SOURCE ? `/${name}` : name
}

/** Ends in a blank, so that arguments can follow at once. */
export const invocationToken = (name: string, source: string): string =>
  source === 'skill' ? `/${SKILL_COMMAND_PREFIX}${skillDisplayName(name)} ` : `/${name} `

/** The agent's commands, then ours; one of ours takes the place of an agent's own of that name. */
export function withGuiCommands(
  agentCommands: SlashCommand[],
  guiCommands: GuiCommand[],
): SlashCommand[] {
  const ours = new Set(guiCommands.map(({ name }) => name))
  return [
    ...agentCommands.filter(({ name, source }) => source !== BUILTIN_SOURCE || !ours.has(name)),
    ...guiCommands.map(({ name, description }) => ({ name, description, source: BUILTIN_SOURCE })),
  ]
}

export const guiCommandFor = (
  { name, source }: SlashCommand,
  guiCommands: GuiCommand[],
): GuiCommand | undefined =>
  source === BUILTIN_SOURCE ? guiCommands.find((command) => command.name === name) : undefined

/** Whether a text is the start of a command: a slash and no blank anywhere. */
export const isSlashCommandToken = (text: string): boolean => /^\/\S*$/.test(text)

/** Null without a match; the query is folded. */
export function matchRank(
  { name, description, source }: SlashCommand,
  query: string,
): number | null {
  const isSkill = source === 'skill'
  const shortName = foldText(skillDisplayName(name))
  if (shortName.startsWith(query)) {
    if (isSkill) return MATCH_RANK.skillName
    return shortName === query ? MATCH_RANK.exactCommand : MATCH_RANK.commandPrefix
  }
  if (foldText(name).includes(query)) {
    return isSkill ? MATCH_RANK.skillNameContains : MATCH_RANK.commandName
  }
  if (foldText(description).includes(query)) {
    return isSkill ? MATCH_RANK.skillDescription : MATCH_RANK.commandDescription
  }
  return null
}

const MAX_IN_GROUP = 200

const groupRank = (source: string) => [...GROUP_SOURCES, OTHER_GROUP_ID].indexOf(groupOf(source))

/** Best match first; everything, group by group, when nothing was typed. */
export function filterCommands(commands: SlashCommand[], typed: string): SlashCommand[] {
  const query = foldText(typed.replace(/^\//, '').trim())
  return commands
    .map((command) => ({
      command,
      rank: query ? matchRank(command, query) : groupRank(command.source),
    }))
    .filter((entry): entry is { command: SlashCommand; rank: number } => entry.rank !== null)
    .sort((a, b) => a.rank - b.rank)
    .map(({ command }) => command)
}

/** In the order of each group's best match; `flat` is the order in which keys move through them. */
export function groupCommands(
  ranked: SlashCommand[],
  translate: Translate = t,
): { grouped: CommandGroup[]; flat: SlashCommand[] } {
  const groups = new Map<GroupId, SlashCommand[]>()
  for (const command of ranked) {
    const id = groupOf(command.source)
    const items = groups.get(id)
    if (items) items.push(command)
    else groups.set(id, [command])
  }
  const grouped = [...groups].map(([id, items]) => ({
    id,
    label: groupLabel(id, translate),
    items: items.slice(0, MAX_IN_GROUP),
    more: Math.max(0, items.length - MAX_IN_GROUP),
  }))
  return { grouped, flat: grouped.flatMap(({ items }) => items) }
}
