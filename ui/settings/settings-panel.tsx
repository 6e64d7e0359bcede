import '../controls/page.css'
import './settings.css'
import { Check, RotateCcw, Save, Settings } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { shortcutProblem } from '../../shared/shortcuts'
import { activeShortcuts } from '../commands/app-shortcuts'
import { SettingsSection } from '../controls/settings-row'
import { useBusy } from '../controls/use-busy'
import { useTranslation } from '../i18n'
import { useAppStore } from '../store'
import { type RulesProblem, type SettingsForm, SettingsFormContext } from './form'
import { resetSettings, type SaveOutcome, saveSettingsForm } from './save-settings'
import { SETTINGS_SECTIONS } from './sections'

const SAVED_MARK_MS = 2000

export function SettingsPanel() {
  const { t } = useTranslation()
  const [sizes, setSizes] = useState<SettingsForm['sizes']>({})
  const [rulesProblem, setRulesProblem] = useState<RulesProblem | null>(null)
  const form = useMemo<SettingsForm>(
    () => ({
      sizes,
      moveSize: (key, value) => setSizes((moved) => ({ ...moved, [key]: value })),
      rulesProblem,
      setRulesProblem,
    }),
    [sizes, rulesProblem],
  )
  return (
    <section className="page settings" aria-label={t('common.settings')}>
      <header className="page-heading">
        <Settings />
        <h1>{t('common.settings')}</h1>
      </header>
      <SettingsFormContext value={form}>
        {SETTINGS_SECTIONS.map(({ title, Content }) => (
          <SettingsSection key={title} title={t(title)}>
            <Content />
          </SettingsSection>
        ))}
      </SettingsFormContext>
      <SettingsFooter
        sizes={sizes}
        onOutcome={({ areSettingsSaved, rulesProblem: problem = null }, sent) => {
          setRulesProblem(problem)
          // A slider moved meanwhile is for the next time.
          if (areSettingsSaved) setSizes((now) => (now === sent ? {} : now))
        }}
      />
    </section>
  )
}

function SettingsFooter({
  sizes,
  onOutcome,
}: {
  sizes: SettingsForm['sizes']
  onOutcome: (outcome: SaveOutcome, sent: SettingsForm['sizes']) => void
}) {
  const { t } = useTranslation()
  const isLoaded = useAppStore(({ settings }) => settings !== null)
  const shortcuts = useAppStore(activeShortcuts)
  const [outcome, setOutcome] = useState<SaveOutcome | null>(null)
  const { isBusy, run } = useBusy()
  const areShortcutsValid = !shortcutProblem(shortcuts, window.vellDesktop.system.platform)

  useEffect(() => {
    if (!outcome?.saved) return
    const timer = setTimeout(
      () => setOutcome((shown) => (shown?.error ? { ...shown, saved: false } : null)),
      SAVED_MARK_MS,
    )
    return () => clearTimeout(timer)
  }, [outcome])

  const finish = (work: Promise<SaveOutcome>) =>
    run(
      work.then((result) => {
        setOutcome(result)
        onOutcome(result, sizes)
      }),
    )

  async function reset() {
    const isWanted = await useAppStore.getState().requestConfirm({
      title: t('settings.actions.reset'),
      message: t('settings.actions.resetConfirmMessage'),
      confirmLabel: t('settings.actions.reset'),
      danger: true,
    })
    if (isWanted) await finish(resetSettings())
  }

  return (
    <footer className="settings-footer">
      {outcome?.error && (
        <p role="alert" className="notice error small">
          {outcome.error}
        </p>
      )}
      <button
        type="button"
        className="primary"
        disabled={!isLoaded || !areShortcutsValid || isBusy}
        onClick={() => finish(saveSettingsForm(sizes))}
      >
        {outcome?.saved ? <Check /> : <Save />}
        {outcome?.saved ? t('settings.actions.saved') : t('settings.actions.save')}
      </button>
      <button type="button" disabled={isBusy} onClick={reset}>
        <RotateCcw />
        {t('settings.actions.reset')}
      </button>
    </footer>
  )
}
