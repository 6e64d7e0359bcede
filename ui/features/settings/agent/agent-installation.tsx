import { FolderOpen, RefreshCw } from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'
import { agentEngineLabel } from '../../../../shared/agent/engine'
import type { VellInstallation } from '../../../../shared/types/agent'
import type { EngineSetting } from '../../../../shared/types/settings'
import { IconButton } from '../../../controls/icon-button'
import { SelectField, SettingsRow } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { createStaleGuard } from '../../../store/stale-guard'
import { useSetting } from '../form'
import {
  type AgentChoice,
  AUTO_DETECT,
  agentSelection,
  CUSTOM_PATH,
  choiceFor,
  engineAt,
  isOwnPath,
} from './agent-selection'

/** The agents on this machine; a rescan looks afresh. */
function useInstallations() {
  const [installations, setInstallations] = useState<VellInstallation[]>([])
  const [isScanning, setScanning] = useState(false)
  const scans = useRef(createStaleGuard())
  const scan = useCallback(async (force: boolean) => {
    const isLatest = scans.current.begin()
    setScanning(true)
    const answer = await window.vellDesktop.vell
      .detectInstallations({ force })
      .catch(() => ({ installations: [] }))
    if (!isLatest()) return
    setInstallations(answer.installations)
    setScanning(false)
  }, [])
  useEffect(() => {
    const { current } = scans
    void scan(false)
    return () => void current.begin()
  }, [scan])
  return { installations, isScanning, rescan: () => scan(true) }
}

/** Which agent new sessions run. */
export function AgentInstallation() {
  const { t } = useTranslation()
  const saved = useAppStore((state) => state.settings)
  const [path] = useSetting('vellExecutablePath')
  const [engine] = useSetting('vellEngine')
  const { installations, isScanning, rescan } = useInstallations()
  const [wantsCustom, setWantsCustom] = useState(false)
  const isDetected = engineAt(path, installations) === engine
  const isCustom = (wantsCustom || isOwnPath(path)) && !isDetected
  const selection = agentSelection(path, isCustom, installations)
  const isPending =
    saved !== null && (path !== saved.vellExecutablePath || engine !== saved.vellEngine)

  function choose(change: Partial<AgentChoice>, custom: boolean) {
    setWantsCustom(custom)
    useAppStore.getState().setSettingsDraft(change)
  }

  function select(value: string) {
    if (value !== selection) choose(choiceFor(value, installations), value === CUSTOM_PATH)
  }

  async function pick() {
    const picked = await window.vellDesktop.system.openDialog({
      title: t('settings.agentInstallation.selectDialogTitle'),
      mode: 'either',
    })
    if (!picked) return
    const vellEngine = engineAt(picked, installations)
    choose({ vellExecutablePath: picked, ...(vellEngine && { vellEngine }) }, true)
  }

  return (
    <SettingsRow
      stack
      label={t('settings.agentInstallation.label')}
      description={t('settings.agentInstallation.description')}
    >
      <div className="settings-line">
        <SelectField value={selection} onChange={select}>
          <option value={AUTO_DETECT}>{t('settings.agentInstallation.autoDetectOption')}</option>
          {installations.map((found) => (
            <option key={found.path} value={found.path}>
              {t('settings.agentInstallation.installedOption', {
                engine: agentEngineLabel(found.kind) ?? found.kind,
                path: found.path,
              })}
            </option>
          ))}
          {selection === 'qor' && (
            <option value="qor">{t('settings.agentInstallation.qorNotFoundOption')}</option>
          )}
          <option value={CUSTOM_PATH}>{t('settings.agentInstallation.customPathOption')}</option>
        </SelectField>
        <IconButton title={t('settings.agentInstallation.chooseExecutableTitle')} onClick={pick}>
          <FolderOpen />
        </IconButton>
        <IconButton
          title={t('settings.agentInstallation.rescanTitle')}
          disabled={isScanning}
          onClick={rescan}
        >
          <RefreshCw className={isScanning ? 'spinning' : ''} />
        </IconButton>
      </div>
      {(isCustom || selection === 'qor') && (
        <div className="settings-line">
          <input
            value={path}
            spellCheck={false}
            placeholder={t('settings.agentInstallation.pathPlaceholder')}
            aria-label={t('settings.agentInstallation.pathPlaceholder')}
            onChange={({ target }) => choose({ vellExecutablePath: target.value }, true)}
          />
          <SelectField
            label={t('settings.agentInstallation.engineAriaLabel')}
            value={engine}
            onChange={(value) => choose({ vellEngine: value as EngineSetting }, isCustom)}
          >
            <option value="auto">{t('settings.agentInstallation.engineAutoOption')}</option>
            <option value="vell">{agentEngineLabel('vell')}</option>
            <option value="qor">{agentEngineLabel('qor')}</option>
          </SelectField>
        </div>
      )}
      <p className="muted small">
        {isScanning
          ? t('settings.agentInstallation.scanningStatus')
          : installations.length > 0
            ? t('settings.agentInstallation.detectedCount', { count: installations.length })
            : t('settings.agentInstallation.noneDetected')}
      </p>
      {isPending && (
        <p role="status" className="notice info small">
          {t('settings.agentInstallation.appliesToNewSessions')}
        </p>
      )}
    </SettingsRow>
  )
}
