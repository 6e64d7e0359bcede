/*
 * Lets the user choose the theme, and with the system option also which theme stands for light and
 * which for dark. Each selection goes through chooseThemes, which applies it at once and puts it
 * in the settings draft; the rows then read it back from there. The actions on custom themes
 * follow below.
 */
import { SYSTEM_THEME_ID } from '../../../../shared/themes/builtin-themes'
import type { ThemeKind } from '../../../../shared/types/themes'
import { SelectField, SettingsRow } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import {
  FALLBACK_THEME_ID,
  resolveSystemThemeSlot,
  themeDisplayName,
  useRegisteredThemes,
} from '../../../model/themes/registry'
import { useSetting } from '../form'
import { ThemeActions } from './theme-actions'
import { chooseThemes } from './theme-choice'

export function ThemeRows() {
  const { t } = useTranslation()
  const [theme] = useSetting('theme')
  // False for a theme whose id isn't in the registry, for instance after its file has gone. The
  // select then shows the fallback, but the setting itself changes only when the user chooses. The
  // system id is tested separately below, as it has an option of its own.
  const isKnown = useRegisteredThemes().some(({ id }) => id === theme)
  const [systemLightTheme] = useSetting('systemLightTheme')
  const [systemDarkTheme] = useSetting('systemDarkTheme')
  return (
    <>
      <SettingsRow label={t('settings.theme.label')} description={t('settings.theme.description')}>
        <SelectField
          value={isKnown || theme === SYSTEM_THEME_ID ? theme : FALLBACK_THEME_ID}
          onChange={(chosen) => chooseThemes({ theme: chosen })}
        >
          <option value={SYSTEM_THEME_ID}>{t('settings.theme.systemOption')}</option>
          <ThemeOptions />
        </SelectField>
      </SettingsRow>
      {theme === SYSTEM_THEME_ID && (
        <>
          <SettingsRow
            label={t('settings.lightTheme.label')}
            description={t('settings.lightTheme.description')}
          >
            <SystemThemeSelect
              kind="light"
              value={systemLightTheme}
              onChange={(id) => chooseThemes({ systemLightTheme: id })}
            />
          </SettingsRow>
          <SettingsRow
            label={t('settings.darkTheme.label')}
            description={t('settings.darkTheme.description')}
          >
            <SystemThemeSelect
              kind="dark"
              value={systemDarkTheme}
              onChange={(id) => chooseThemes({ systemDarkTheme: id })}
            />
          </SettingsRow>
        </>
      )}
      <ThemeActions />
    </>
  )
}

/**
 * Without a kind it lists all registered themes, with one only those of that kind. It reads the
 * registry through a hook, so it has to be rendered as a component and not called as a plain
 * function.
 */
const ThemeOptions = ({ kind }: { kind?: ThemeKind }) =>
  useRegisteredThemes()
    .filter(({ file }) => !kind || file.kind === kind)
    .map(({ id, file }) => (
      <option key={id} value={id}>
        {themeDisplayName(id, file.name)}
      </option>
    ))

/**
 * Shows the resolved slot and not the raw setting, so that the select has a value matching its
 * kind. Showing it writes nothing back.
 */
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
