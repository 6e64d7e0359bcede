import { settingOf } from '../../store/settings/setting'
import { sharedSelector } from '../../store/shared-selector'

export const useShowThinking = sharedSelector((state) => settingOf(state, 'showThinking'))
export const useCustomModels = sharedSelector((state) => state.customModels)
export const useAllThinkingExpanded = sharedSelector((state) => state.allThinkingExpanded)
