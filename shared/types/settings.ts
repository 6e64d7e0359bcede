import type { PermissionMode } from './permissions'

export type EngineSetting = 'auto' | 'vell' | 'qor'
export type ChatWidth = 'normal' | 'full'
export type VoicePrecision = 'int8' | 'fp16'
export type VoiceDevice = 'auto' | 'cpu' | 'gpu'

export type ShortcutAction =
  | 'modelSelector'
  | 'sidebar'
  | 'files'
  | 'diff'
  | 'terminal'
  | 'review'
  | 'newSession'
  | 'previousProject'
  | 'nextProject'
  | 'previousSession'
  | 'nextSession'
  | 'commitPush'
  | 'settings'
  | 'commandPalette'
  | 'notes'
  | 'thinkingBlocks'
  | 'pushToTalk'
  | 'globalDictation'

/** Null switches an action's key off. */
export type KeyboardShortcuts = Record<ShortcutAction, string | null>

export interface SkillGroup {
  id: string
  name: string
  skills: string[]
  collapsed: boolean
}

export type CouncilMemberId = 'vell' | 'claude' | 'codex'
export type ConsensusMode = 'arbiter' | 'debate'

export interface CouncilConfig {
  enabled: boolean
  members: Record<CouncilMemberId, boolean>
  consensusMode: ConsensusMode
  timeoutSeconds: number
}

export interface AppSettings {
  vellExecutablePath: string
  vellEngine: EngineSetting
  defaultArgs: string[]
  theme: string
  systemLightTheme: string
  systemDarkTheme: string
  defaultModel: string | null
  defaultProvider: string | null
  defaultThinkingLevel: string | null
  defaultCwd: string | null
  fontSize: number
  uiFontFamily: string
  terminalFontSize: number
  codeEditorFontSize: number
  chatWidth: ChatWidth
  showThinking: boolean
  autoScroll: boolean
  singleDollarMath: boolean
  permissionMode: PermissionMode
  permissionRulesAckWorkspaces: string[]
  resumeLastSession: boolean
  collapsedSessionGroups: string[]
  skillGroups: SkillGroup[]
  sidebarWidth: number
  openToHomeOnLaunch: boolean
  runOnStartup: boolean
  minimizeToTrayOnClose: boolean
  hasSeenTrayHint: boolean
  desktopNotifications: boolean
  suggestNextSteps: boolean
  askUserQuestions: boolean
  language: string
  shortcuts: KeyboardShortcuts
  council: CouncilConfig
  voiceModel: string | null
  voicePrecision: VoicePrecision
  voiceDevice: VoiceDevice
}
