import { useState } from 'react'
import { SettingsRow, Toggle } from '../../controls/settings-row'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { selectAgentLabel } from '../../store/labels'
import { ComposerPermissionMenu } from '../composer/pickers/permission-menu'
import { useSetting } from './form'
import { PermissionRulesRow } from './rules/permission-rules-row'
import { saveNow } from './save-settings'

const SWITCHES = [
  'showThinking',
  'autoScroll',
  'singleDollarMath',
  'desktopNotifications',
  'suggestNextSteps',
  'askUserQuestions',
  'openToHomeOnLaunch',
  'resumeLastSession',
] as const

/** These reach beyond the application, so nobody expects them to wait for a button. */
const IMMEDIATE_SWITCHES = ['runOnStartup', 'minimizeToTrayOnClose'] as const

export function Behavior() {
  return (
    <>
      <PermissionModeRow />
      <PermissionRulesRow />
      {SWITCHES.map((name) => (
        <SwitchRow key={name} name={name} />
      ))}
      {IMMEDIATE_SWITCHES.map((name) => (
        <ImmediateSwitchRow key={name} name={name} />
      ))}
    </>
  )
}

function PermissionModeRow() {
  const { t } = useTranslation()
  const [mode, draft] = useSetting('permissionMode')
  return (
    <SettingsRow
      label={t('settings.permissionMode.label')}
      description={t('settings.permissionMode.description')}
    >
      <ComposerPermissionMenu explains value={mode} onChange={async (next) => draft(next)} />
    </SettingsRow>
  )
}

function SwitchRow({ name }: { name: (typeof SWITCHES)[number] }) {
  const { t } = useTranslation()
  const agent = useAppStore(selectAgentLabel)
  const [isOn, draft] = useSetting(name)
  return (
    <SettingsRow
      label={t(`settings.${name}.label`)}
      description={t(`settings.${name}.description`, { agent })}
    >
      <Toggle checked={isOn} onChange={draft} />
    </SettingsRow>
  )
}

function ImmediateSwitchRow({ name }: { name: (typeof IMMEDIATE_SWITCHES)[number] }) {
  const { t } = useTranslation()
  const [isOn] = useSetting(name)
  const [error, setError] = useState<string | null>(null)
  const save = async (wanted: boolean) => {
    setError(null)
    const outcome = await saveNow({ [name]: wanted })
    setError(outcome.error ?? null)
  }
  return (
    <SettingsRow
      label={t(`settings.${name}.label`)}
      description={t(`settings.${name}.description`)}
      error={error}
    >
      <Toggle checked={isOn} onChange={save} />
    </SettingsRow>
  )
}
