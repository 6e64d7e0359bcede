import { DEFAULT_TIMEOUT_SECONDS } from '../agent/council'
import { DEFAULT_LANGUAGE } from '../i18n/languages'
import { SYSTEM_LANGUAGE } from '../i18n/resolve-language'
import { cutText } from '../text/cut-text'
import type { PermissionMode } from '../types/permissions'
import type {
  AppSettings,
  ConsensusMode,
  CouncilConfig,
  EngineSetting,
  SkillGroup,
} from '../types/settings'
import { CHAT_WIDTHS, DEFAULT_CHAT_WIDTH, DEFAULT_SIDEBAR_WIDTH } from './layout'
import { DEFAULT_KEYBOARD_SHORTCUTS, normalizeKeyboardShortcuts } from './shortcuts'
import { getVoiceModel, VOICE_DEVICES, VOICE_PRECISIONS } from './voice-models'

const ENGINE_SETTINGS = ['auto', 'vell', 'qor'] as const satisfies readonly EngineSetting[]
export const PERMISSION_MODES = [
  'plan-readonly',
  'ask-edits',
  'ask-commands',
  'trusted',
] as const satisfies readonly PermissionMode[]
const CONSENSUS_MODES = ['arbiter', 'debate'] as const satisfies readonly ConsensusMode[]
export const SKILL_GROUP_NAME_MAX_LENGTH = 60

const DEFAULT_COUNCIL_CONFIG: CouncilConfig = {
  enabled: false,
  members: { vell: true, claude: true, codex: true },
  consensusMode: 'debate',
  timeoutSeconds: DEFAULT_TIMEOUT_SECONDS,
}

/** What a reset in the settings screen restores. */
export const RESET_SETTINGS = {
  vellExecutablePath: 'vell',
  vellEngine: 'auto',
  theme: 'system',
  systemLightTheme: 'light',
  systemDarkTheme: 'dark',
  fontSize: 16,
  uiFontFamily: '',
  terminalFontSize: 12,
  codeEditorFontSize: 14,
  chatWidth: DEFAULT_CHAT_WIDTH,
  showThinking: true,
  autoScroll: true,
  singleDollarMath: false,
  permissionMode: 'ask-edits',
  resumeLastSession: true,
  openToHomeOnLaunch: true,
  runOnStartup: false,
  minimizeToTrayOnClose: false,
  desktopNotifications: true,
  suggestNextSteps: true,
  askUserQuestions: true,
  language: DEFAULT_LANGUAGE,
  shortcuts: DEFAULT_KEYBOARD_SHORTCUTS,
} satisfies Partial<AppSettings>

export const DEFAULT_SETTINGS: AppSettings = {
  ...RESET_SETTINGS,
  defaultArgs: [],
  defaultModel: null,
  defaultProvider: null,
  defaultThinkingLevel: null,
  defaultCwd: null,
  permissionRulesAckWorkspaces: [],
  collapsedSessionGroups: [],
  skillGroups: [],
  sidebarWidth: DEFAULT_SIDEBAR_WIDTH,
  hasSeenTrayHint: false,
  council: DEFAULT_COUNCIL_CONFIG,
  voiceModel: null,
  voicePrecision: 'int8',
  voiceDevice: 'auto',
}

const textOr = <T>(value: unknown, fallback: T): string | T =>
  typeof value === 'string' ? value : fallback

const oneOf = <T>(values: readonly T[], value: unknown, fallback: T): T =>
  values.includes(value as T) ? (value as T) : fallback

export function cleanSkillGroupName(name: string): string | null {
  return cutText(name.trim(), SKILL_GROUP_NAME_MAX_LENGTH).trim() || null
}

/** Keeps whole groups with ids of their own; a skill stays in the first group that has it. */
export function normalizeSkillGroups(value: unknown): SkillGroup[] {
  if (!Array.isArray(value)) return []
  const groups: SkillGroup[] = []
  const taken = new Set<string>()
  for (const entry of value as Partial<Record<keyof SkillGroup, unknown>>[]) {
    const { id, name, skills, collapsed } = entry ?? {}
    if (typeof id !== 'string' || !id || groups.some((group) => group.id === id)) continue
    const cleanName = typeof name === 'string' ? cleanSkillGroupName(name) : null
    if (cleanName === null) continue
    const own = (Array.isArray(skills) ? skills : []).filter(
      (skill): skill is string => typeof skill === 'string' && skill !== '' && !taken.has(skill),
    )
    for (const skill of own) taken.add(skill)
    groups.push({ id, name: cleanName, skills: own, collapsed: collapsed === true })
  }
  return groups
}

/** The stored values over the defaults, except for those of another kind than their default. */
function overDefaults<Values extends object>(
  defaults: Values,
  stored: object,
): Record<keyof Values, unknown> {
  const fits = ([key, value]: [string, unknown]) => {
    const expected: unknown = defaults[key as keyof Values]
    if (expected === undefined || expected === null) return true
    if (typeof value === 'number' && !(value > 0)) return false
    return typeof value === typeof expected && Array.isArray(value) === Array.isArray(expected)
  }
  return { ...defaults, ...Object.fromEntries(Object.entries(stored).filter(fits)) }
}

function normalizeCouncil(stored: object): CouncilConfig {
  const defaults = DEFAULT_COUNCIL_CONFIG
  const merged = overDefaults(defaults, stored) as CouncilConfig
  return {
    ...merged,
    members: overDefaults(defaults.members, merged.members ?? {}) as CouncilConfig['members'],
    consensusMode: oneOf(CONSENSUS_MODES, merged.consensusMode, defaults.consensusMode),
  }
}

/** The stored settings over the defaults, with what is out of its domain put right. */
export function normalizeStoredSettings(
  stored: Record<string, unknown>,
  languages: string[],
): AppSettings {
  const merged = overDefaults(structuredClone(DEFAULT_SETTINGS), stored)
  const defaults = DEFAULT_SETTINGS
  return {
    ...(merged as AppSettings),
    vellExecutablePath: textOr(merged.vellExecutablePath, defaults.vellExecutablePath),
    vellEngine: oneOf(ENGINE_SETTINGS, merged.vellEngine, defaults.vellEngine),
    permissionMode: oneOf(PERMISSION_MODES, merged.permissionMode, defaults.permissionMode),
    chatWidth: oneOf(CHAT_WIDTHS, merged.chatWidth, defaults.chatWidth),
    uiFontFamily: textOr(merged.uiFontFamily, '').trim(),
    defaultModel: textOr(merged.defaultModel, null),
    defaultProvider: textOr(merged.defaultProvider, null),
    defaultThinkingLevel:
      typeof merged.defaultThinkingLevel === 'string' && merged.defaultThinkingLevel.trim()
        ? merged.defaultThinkingLevel
        : null,
    language: oneOf([SYSTEM_LANGUAGE, ...languages], merged.language, defaults.language),
    shortcuts: normalizeKeyboardShortcuts(merged.shortcuts),
    skillGroups: normalizeSkillGroups(merged.skillGroups),
    council: normalizeCouncil(merged.council ?? {}),
    voiceModel: getVoiceModel(merged.voiceModel)?.id ?? null,
    voicePrecision: oneOf(VOICE_PRECISIONS, merged.voicePrecision, defaults.voicePrecision),
    voiceDevice: oneOf(VOICE_DEVICES, merged.voiceDevice, defaults.voiceDevice),
  }
}
