import type { ComponentType } from 'react'
import type { TextKey } from '../../../shared/i18n'
import { AgentInstallation } from './agent/agent-installation'
import { Appearance } from './appearance/appearance'
import { Behavior } from './behavior'
import { CouncilSettings } from './council/council-settings'
import { BuiltinModelsSection } from './models/builtin-models-section'
import { CustomModelsEditor } from './models/custom-models-editor'
import { ShortcutSettings } from './shortcuts/shortcut-settings'
import { TeamSettingsSection } from './teams/team-settings-section'
import { VerdaneSettings } from './verdane/verdane-settings'
import { VoiceSettings } from './voice/voice-settings'

/** The screen from top to bottom. Whoever has settings of their own enters them here. */
export const SETTINGS_SECTIONS: { title: TextKey; Content: ComponentType }[] = [
  { title: 'settings.sections.agentConfiguration', Content: AgentInstallation },
  { title: 'settings.sections.appearance', Content: Appearance },
  { title: 'settings.sections.behavior', Content: Behavior },
  { title: 'settings.shortcuts.heading', Content: ShortcutSettings },
  { title: 'settings.sections.voiceDictation', Content: VoiceSettings },
  { title: 'settings.sections.verdane', Content: VerdaneSettings },
  { title: 'settings.sections.team', Content: TeamSettingsSection },
  { title: 'settings.sections.multiAgentCouncilPlanning', Content: CouncilSettings },
  { title: 'settings.sections.builtinModels', Content: BuiltinModelsSection },
  { title: 'settings.sections.customModels', Content: CustomModelsEditor },
]
