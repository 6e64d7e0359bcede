import type { ChatWidth } from '../../../../shared/types/settings'
import { SelectField, SettingsRow } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import { useSetting } from '../form'
import { ThemeRows } from '../themes/theme-rows'
import { FontSizes } from './font-sizes'
import { LanguageRow } from './language-row'
import { UiFontRow } from './ui-font-row'

export function Appearance() {
  return (
    <>
      <LanguageRow />
      <ThemeRows />
      <UiFontRow />
      <FontSizes />
      <ChatWidthRow />
    </>
  )
}

function ChatWidthRow() {
  const { t } = useTranslation()
  const [width, draft] = useSetting('chatWidth')
  return (
    <SettingsRow
      label={t('settings.chatWidth.label')}
      description={t('settings.chatWidth.description')}
    >
      <SelectField value={width} onChange={(value) => draft(value as ChatWidth)}>
        <option value="normal">{t('settings.chatWidth.normalOption')}</option>
        <option value="full">{t('settings.chatWidth.fullOption')}</option>
      </SelectField>
    </SettingsRow>
  )
}
