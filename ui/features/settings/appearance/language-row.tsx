import { useEffect, useState } from 'react'
import { SOURCE_LANGUAGE } from '../../../../shared/i18n'
import { SelectField, SettingsRow } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import {
  languagePickerOptions,
  loadedI18nEnvironment,
  loadI18nEnvironment,
} from '../../../language'
import { useSetting } from '../form'

export function LanguageRow() {
  const { t } = useTranslation()
  const [language, draft] = useSetting('language')
  const label = t('settings.language.label')
  // So that somebody who landed in a language they can't read finds the way out.
  const english = t('settings.language.label', { lng: SOURCE_LANGUAGE })
  return (
    <SettingsRow
      label={
        label === english ? label : t('settings.language.labelWithEnglish', { label, english })
      }
      description={t('settings.language.description')}
    >
      <LanguageSelect value={language} onChange={draft} />
    </SettingsRow>
  )
}

function LanguageSelect({ value, onChange }: { value: string; onChange: (value: string) => void }) {
  const [environment, setEnvironment] = useState(loadedI18nEnvironment)
  useEffect(() => {
    if (environment) return
    // The next visit asks again.
    loadI18nEnvironment().then(setEnvironment, () => {})
  }, [environment])
  return (
    <SelectField value={value} onChange={onChange}>
      {environment &&
        languagePickerOptions(environment).map((option) => (
          <option key={option.value} value={option.value}>
            {option.label}
          </option>
        ))}
    </SelectField>
  )
}
