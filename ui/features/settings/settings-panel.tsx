/*
 * Lays out the settings page: the entries of SETTINGS_SECTIONS in their order, all under one form
 * provider, with a footer that saves or resets. The footer has to be rendered inside the provider,
 * since it takes the sizes, the list of unsaved sections and the setters from useSettingsForm.
 * Save and reset both end in a promise of a SaveOutcome that goes through finish, which holds the
 * busy state, shows the outcome and passes its consequences back to the form.
 */
import '../../controls/page.css'
import './settings.css'
import { Check, RotateCcw, Save, Settings } from 'lucide-react'
import { useEffect, useState } from 'react'
import { shortcutProblem } from '../../../shared/settings/shortcuts'
import { activeShortcuts } from '../../commands/app-shortcuts'
import { SettingsSection } from '../../controls/settings-row'
import { useBusy } from '../../controls/use-busy'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { SettingsFormProvider, useSettingsForm } from './form'
import { resetSettings, type SaveOutcome, saveSettingsForm } from './save-settings'
import { SETTINGS_SECTIONS } from './sections'

const SAVED_MARK_MS = 2000

export function SettingsPanel() {
  const { t } = useTranslation()
  return (
    <section className="page settings" aria-label={t('common.settings')}>
      <header className="page-heading">
        <Settings />
        <h1>{t('common.settings')}</h1>
      </header>
      <SettingsFormProvider>
        {SETTINGS_SECTIONS.map(({ title, Content }) => (
          <SettingsSection key={title} title={t(title)}>
            <Content />
          </SettingsSection>
        ))}
        <SettingsFooter />
      </SettingsFormProvider>
    </section>
  )
}

function SettingsFooter() {
  const { t } = useTranslation()
  const isLoaded = useAppStore(({ settings }) => settings !== null)
  const shortcuts = useAppStore(activeShortcuts)
  const { sizes, settleSizes, setRulesProblem, unsaved } = useSettingsForm()
  const [outcome, setOutcome] = useState<SaveOutcome | null>(null)
  const { isBusy, run } = useBusy()
  // A section that is still listed as unsaved keeps the check mark away, even right after a
  // successful save.
  const isAllSaved = outcome?.saved && unsaved.length === 0
  // An invalid shortcut blocks this save button whichever section was edited.
  const areShortcutsValid = !shortcutProblem(shortcuts, window.vellDesktop.system.platform)

  useEffect(() => {
    // When the timer fires, an outcome with an error drops only its saved flag, so the error stays
    // readable; this runs the effect once more, and it stops here.
    if (!outcome?.saved) return
    const timer = setTimeout(
      () => setOutcome((shown) => (shown?.error ? { ...shown, saved: false } : null)),
      SAVED_MARK_MS,
    )
    // A newer outcome cancels the old timer, which would otherwise cut the new mark short.
    return () => clearTimeout(timer)
  }, [outcome])

  const finish = (work: Promise<SaveOutcome>) =>
    run(
      work.then((result) => {
        setOutcome(result)
        setRulesProblem(result.rulesProblem ?? null)
        // These are the sizes of the render whose button was clicked, the same ones that were
        // given to saveSettingsForm, so the form learns what was sent and not what was typed
        // meanwhile.
        if (result.areSettingsSaved) settleSizes(sizes)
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
        {isAllSaved ? <Check /> : <Save />}
        {isAllSaved ? t('settings.actions.saved') : t('settings.actions.save')}
      </button>
      <button type="button" disabled={isBusy} onClick={reset}>
        <RotateCcw />
        {t('settings.actions.reset')}
      </button>
      <div role="status" className="settings-line">
        {unsaved.map(({ title, show }) => (
          <button key={title} type="button" className="link settings-unsaved" onClick={show}>
            {t('settings.actions.unsavedSection', { section: t(title) })}
          </button>
        ))}
      </div>
    </footer>
  )
}
