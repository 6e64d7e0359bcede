import { SelectField, SettingsRow } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import { applyUiFont } from '../../../model/themes/ui-font'
import { useSetting } from '../form'

const FONTS = [
  'Inter Variable',
  'Arial',
  'Helvetica Neue',
  'Segoe UI',
  'Verdana',
  'Georgia',
  'JetBrains Mono Variable',
]

export function UiFontRow() {
  const { t } = useTranslation()
  const [font, draft] = useSetting('uiFontFamily')
  const fonts = !font || FONTS.includes(font) ? FONTS : [...FONTS, font]
  return (
    <SettingsRow
      label={t('settings.uiFontFamily.label')}
      description={t('settings.uiFontFamily.description')}
    >
      <SelectField
        value={font}
        onChange={(family) => {
          applyUiFont(family)
          draft(family)
        }}
      >
        <option value="">{t('settings.uiFontFamily.placeholder')}</option>
        {fonts.map((family) => (
          <option key={family}>{family}</option>
        ))}
      </SelectField>
    </SettingsRow>
  )
}
