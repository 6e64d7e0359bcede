import type { ThemeKind } from '../../../shared/types/themes'
import { useTranslation } from '../../i18n'
import { applyThemeSettings } from '../../model/themes/apply-theme'
import {
  getRegisteredThemes,
  resolveSystemThemeSlot,
  SYSTEM_THEME_ID,
  type ThemeSettings,
  themeDisplayName,
} from '../../model/themes/registry'
import { useAppStore } from '../../store'
import { SelectField, SettingsRow } from '../controls'
import { useSetting } from '../form'

/** Drafts a choice of themes, and shows it at once. */
function useThemeSettings() {
  const [theme] = useSetting('theme')
  const [systemLightTheme] = useSetting('systemLightTheme')
  const [systemDarkTheme] = useSetting('systemDarkTheme')
  const settings: ThemeSettings = { theme, systemLightTheme, systemDarkTheme }
  const choose = (change: Partial<ThemeSettings>) => {
    applyThemeSettings({ ...settings, ...change })
    useAppStore.getState().setSettingsDraft(change)
  }
  return { settings, choose }
}

export function ThemeRows() {
  const { t } = useTranslation()
  const { settings, choose } = useThemeSettings()
  return (
    <>
      <SettingsRow label={t('settings.theme.label')} description={t('settings.theme.description')}>
        <SelectField value={settings.theme} onChange={(theme) => choose({ theme })}>
          <option value={SYSTEM_THEME_ID}>{t('settings.theme.systemOption')}</option>
          <ThemeOptions />
        </SelectField>
      </SettingsRow>
      {settings.theme === SYSTEM_THEME_ID && (
        <>
          <SettingsRow
            label={t('settings.lightTheme.label')}
            description={t('settings.lightTheme.description')}
          >
            <SystemThemeSelect
              kind="light"
              value={settings.systemLightTheme}
              onChange={(systemLightTheme) => choose({ systemLightTheme })}
            />
          </SettingsRow>
          <SettingsRow
            label={t('settings.darkTheme.label')}
            description={t('settings.darkTheme.description')}
          >
            <SystemThemeSelect
              kind="dark"
              value={settings.systemDarkTheme}
              onChange={(systemDarkTheme) => choose({ systemDarkTheme })}
            />
          </SettingsRow>
        </>
      )}
    </>
  )
}

const ThemeOptions = ({ kind }: { kind?: ThemeKind }) =>
  getRegisteredThemes()
    .filter(({ file }) => !kind || file.kind === kind)
    .map(({ id, file }) => (
      <option key={id} value={id}>
        {themeDisplayName(id, file.name)}
      </option>
    ))

const SystemThemeSelect = ({
  kind,
  value,
  onChange,
}: {
  kind: ThemeKind
  value: string
  onChange: (id: string) => void
}) => (
  <SelectField value={resolveSystemThemeSlot(kind, value)} onChange={onChange}>
    <ThemeOptions kind={kind} />
  </SelectField>
)
