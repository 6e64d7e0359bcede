import './council-settings.css'
import { useEffect, useState } from 'react'
import {
  COUNCIL_AGENT_IDS,
  clampTimeoutSeconds,
  councilAgentLabel,
  MAX_TIMEOUT_SECONDS,
  MIN_TIMEOUT_SECONDS,
} from '../../../../shared/agent/council'
import type { ConsensusMode, CouncilConfig } from '../../../../shared/types/settings'
import { SelectField, SettingsRow, Toggle, useRowLabel } from '../../../controls/settings-row'
import { inBackground } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { type DetectedAgents, detectedAgents } from '../../../model/council'
import { isImeComposing } from '../../../shortcuts'
import { useAppStore } from '../../../store'
import { selectAgentLabel } from '../../../store/labels'
import { type CouncilChange, saveCouncil } from './save-council'

const TIMEOUT_BOUNDS = { min: MIN_TIMEOUT_SECONDS, max: MAX_TIMEOUT_SECONDS }

/** Every change here is saved at once. */
export function CouncilSettings() {
  const { t } = useTranslation()
  const council = useAppStore((state) => state.settings?.council)
  const [detected, setDetected] = useState<DetectedAgents>({})
  const [errors, setErrors] = useState<Partial<Record<keyof CouncilConfig, string | null>>>({})
  useEffect(() => {
    inBackground(window.vellDesktop.council.detect().then(detectedAgents).then(setDetected))
  }, [])

  async function save(row: keyof CouncilConfig, change: CouncilChange) {
    const error = await saveCouncil(change)
    setErrors((shown) => ({ ...shown, [row]: error }))
    return error === null
  }

  async function setEnabled(enabled: boolean) {
    const state = useAppStore.getState()
    const confirmation = {
      title: t('settings.councilEnabled.confirmTitle'),
      message: t('settings.councilEnabled.confirmMessage', { engine: selectAgentLabel(state) }),
      confirmLabel: t('settings.councilEnabled.confirmButton'),
    }
    if (enabled && !(await state.requestConfirm(confirmation))) return
    await save('enabled', () => ({ enabled }))
  }

  return (
    <>
      <SettingsRow
        label={t('settings.councilEnabled.label')}
        description={t('settings.councilEnabled.description')}
        error={errors.enabled}
      >
        <Toggle checked={council?.enabled ?? false} onChange={setEnabled} />
      </SettingsRow>
      {council?.enabled && (
        <>
          <SettingsRow
            label={t('settings.councilMembers.label')}
            description={t('settings.councilMembers.description')}
            error={errors.members}
          >
            <MemberChoices
              members={council.members}
              detected={detected}
              onChange={(change) => save('members', change)}
            />
          </SettingsRow>
          <SettingsRow
            label={t('settings.consensusMode.label')}
            description={t('settings.consensusMode.description')}
            error={errors.consensusMode}
          >
            <SelectField
              value={council.consensusMode}
              onChange={(mode) =>
                save('consensusMode', () => ({ consensusMode: mode as ConsensusMode }))
              }
            >
              <option value="arbiter">{t('settings.consensusMode.arbiterOption')}</option>
              <option value="debate">{t('settings.consensusMode.debateOption')}</option>
            </SelectField>
          </SettingsRow>
          <SettingsRow
            label={t('settings.councilTimeout.label')}
            description={t('settings.councilTimeout.description', TIMEOUT_BOUNDS)}
            error={errors.timeoutSeconds}
          >
            <TimeoutField
              saved={council.timeoutSeconds}
              onLeave={(timeoutSeconds) => save('timeoutSeconds', () => ({ timeoutSeconds }))}
            />
          </SettingsRow>
        </>
      )}
    </>
  )
}

function MemberChoices({
  members,
  detected,
  onChange,
}: {
  members: CouncilConfig['members']
  detected: DetectedAgents
  onChange: (change: CouncilChange) => void
}) {
  const { t } = useTranslation()
  return (
    <fieldset className="council-member-choices" aria-labelledby={useRowLabel()}>
      {COUNCIL_AGENT_IDS.map((id) => (
        <label key={id} className={detected[id] ? undefined : 'muted'}>
          <input
            type="checkbox"
            checked={members[id]}
            disabled={!detected[id]}
            onChange={() =>
              onChange((saved) => ({ members: { ...saved.members, [id]: !saved.members[id] } }))
            }
          />
          {councilAgentLabel(id)}
          {!detected[id] && ` ${t('settings.councilMembers.notDetected')}`}
        </label>
      ))}
    </fieldset>
  )
}

function TimeoutField({
  saved,
  onLeave,
}: {
  saved: number
  /** Answers whether it is saved. */
  onLeave: (seconds: number) => Promise<boolean>
}) {
  // Null once it is saved. A late answer to an earlier change replaces nothing that was typed since.
  const [typed, setTyped] = useState<{ text: string } | null>(null)
  const text = typed?.text ?? String(saved)

  async function leave() {
    const seconds = clampTimeoutSeconds(Number(text))
    const left = { text: String(seconds) }
    setTyped(left)
    if (await onLeave(seconds)) setTyped((now) => (now === left ? null : now))
  }

  return (
    <input
      type="number"
      className="council-timeout"
      {...TIMEOUT_BOUNDS}
      value={text}
      aria-labelledby={useRowLabel()}
      onChange={({ target }) => setTyped({ text: target.value })}
      onKeyDown={({ key, nativeEvent, currentTarget }) => {
        if (key === 'Enter' && !isImeComposing(nativeEvent)) currentTarget.blur()
      }}
      onBlur={leave}
    />
  )
}
