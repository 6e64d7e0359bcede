/*
 * Shows the settings section for the Verdane API key and agent skill. The status is fetched once
 * on mount, and until it arrives the section shows a loading line or the error. The key part and
 * the skill part both draw from that one status and pass their calls to the shared act, which
 * replaces it with the answer. While one call runs, the buttons that change something in either
 * part are disabled.
 */
import './verdane.css'
import { Check, Download, ExternalLink, KeyRound, LoaderCircle, Trash2 } from 'lucide-react'
import { type FormEvent, useEffect, useState } from 'react'
import type { VerdaneStatus } from '../../../../shared/types/extensions'
import { IconButton } from '../../../controls/icon-button'
import { useAction } from '../../../controls/use-action'
import { formatIpcError } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { openExternal } from '../../../open-external'
import { useOwnSave } from '../use-own-save'

/**
 * The property names double as the last part of the translation keys for the link labels, so a
 * link added here needs a label under the same name and a place in the list that renders them.
 */
const VERDANE_LINKS = {
  apiKeys: 'https://console.verdane.example/keys',
  introduction: 'https://docs.verdane.example/introduction',
  agentSkill: 'https://docs.verdane.example/agent-skill',
} as const

/**
 * Names the running call so that its own button can show a spinner. Only saving the key and
 * installing the skill do so; the two removals just disable the buttons.
 */
type Action = 'save-key' | 'clear-key' | 'install-skill' | 'remove-skill'

/** What each part of the section needs: one thing is done at a time. */
interface Work {
  status: VerdaneStatus
  /**
   * Null while nothing runs. The buttons test for null to disable themselves and for a certain
   * action to spin.
   */
  busy: Action | null
  /**
   * The call must resolve to a complete status, because the answer replaces the old one and is not
   * merged into it.
   */
  act: (action: Action, call: () => Promise<VerdaneStatus>) => void
}

export function VerdaneSettings() {
  const { t } = useTranslation()
  const [status, setStatus] = useState<VerdaneStatus | null>(null)
  const { isBusy, error, setError, act: run } = useAction()
  // This is never reset, so it still says 'save-key' after a save has ended. That is why busy
  // reads it only while isBusy holds.
  const [latest, setLatest] = useState<Action | null>(null)
  const busy = isBusy ? latest : null

  // If this fails, status stays null and the error takes the place of the loading line, so neither
  // part is rendered.
  useEffect(() => {
    window.vellDesktop.verdane
      .status()
      .then(setStatus, (reason) => setError(formatIpcError(reason)))
  }, [setError])

  // setStatus runs only after the call has resolved. A call that rejects leaves the previous
  // status on screen.
  const act: Work['act'] = (action, call) => {
    setLatest(action)
    run(async () => setStatus(await call()))
  }

  return (
    <div className="verdane-settings">
      {status && <p className="muted small">{t('settings.verdane.intro')}</p>}
      {error && (
        <p role="alert" className="notice error small">
          {error}
        </p>
      )}
      {status ? (
        <>
          <KeyPart status={status} busy={busy} act={act} />
          <SkillPart status={status} busy={busy} act={act} />
          <div className="settings-line">
            {(['apiKeys', 'introduction', 'agentSkill'] as const).map((link) => (
              <DocLink
                key={link}
                url={VERDANE_LINKS[link]}
                label={t(`settings.verdane.links.${link}`)}
              />
            ))}
          </div>
        </>
      ) : (
        !error && <p className="muted">{t('common.loading')}</p>
      )}
    </div>
  )
}

/**
 * Shows either the saved state with a remove button or the form for a new key, depending on
 * status.savedKey. The notice about an environment key is independent of both and can appear
 * beside either.
 */
function KeyPart({ status, busy, act }: Work) {
  const { t } = useTranslation()
  // clearKey is handed to act as a bare function, detached from this object, so it must work
  // without its this value. The same goes for installSkill and removeSkill below.
  const { verdane } = window.vellDesktop
  const [key, setKey] = useState('')
  // Counts as unsaved only while the form is on screen and holds more than blanks: '  ' does not
  // count, 'abc' does. The ref is attached to the form's submit button, so it is null once a key
  // is saved.
  const saveButton = useOwnSave('settings.sections.verdane', !status.savedKey && key.trim() !== '')

  function save(event: FormEvent) {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    act('save-key', async () => {
      const answer = await verdane.saveKey(key)
      // Throwing skips the two lines below, so a rejected key stays in the field to be corrected
      // and the status is left as it was.
      if (!answer.ok) throw new Error(t('settings.verdane.apiKey.invalid'))
      // The component stays mounted when the form gives way to the saved state. Without clearing,
      // the old key would be back in the field after a removal.
      setKey('')
      return answer.status
    })
  }

  return (
    <div>
      <h3>{t('settings.verdane.apiKey.label')}</h3>
      {status.savedKey ? (
        <div className="settings-line">
          <Check />
          <span className="verdane-state">{t('settings.verdane.apiKey.saved')}</span>
          <button
            type="button"
            disabled={busy !== null}
            onClick={() => act('clear-key', verdane.clearKey)}
          >
            <Trash2 />
            {t('settings.verdane.apiKey.remove')}
          </button>
        </div>
      ) : (
        <form className="settings-line" onSubmit={save}>
          <input
            type="password"
            value={key}
            autoComplete="off"
            spellCheck={false}
            placeholder={t('settings.verdane.apiKey.placeholder')}
            aria-label={t('settings.verdane.apiKey.label')}
            onChange={({ target }) => setKey(target.value)}
          />
          <button ref={saveButton} type="submit" disabled={busy !== null || !key.trim()}>
            {busy === 'save-key' ? <LoaderCircle className="spinning" /> : <KeyRound />}
            {t('settings.verdane.apiKey.save')}
          </button>
        </form>
      )}
      {status.environmentKey && (
        <p className="notice info small">{t('settings.verdane.apiKey.environment')}</p>
      )}
      <p className="muted small">{t('settings.verdane.apiKey.nextSession')}</p>
    </div>
  )
}

/**
 * With 1.2 installed and 1.3 pinned, both the update button and the remove button appear; with 1.3
 * installed, only the remove button. A skill that is 'installed-elsewhere' gets neither.
 */
function SkillPart({ status: { skill }, busy, act }: Work) {
  const { t } = useTranslation()
  const { verdane } = window.vellDesktop
  const isInstalled = skill.state === 'installed'
  // The versions are compared for equality only, so any difference from the pinned one offers the
  // update.
  const isCurrent = isInstalled && skill.installedVersion === skill.pinnedVersion
  return (
    <div className="settings-line">
      <div className="verdane-state">
        <h3>{t('settings.verdane.skill.label')}</h3>
        <p className="small">
          {isInstalled
            ? t('settings.verdane.skill.installed', { version: skill.installedVersion ?? '' })
            : skill.state === 'installed-elsewhere'
              ? t('settings.verdane.skill.installedElsewhere')
              : t('settings.verdane.skill.notInstalled')}
        </p>
        <p className="muted small">
          {t('settings.verdane.skill.location', { directory: skill.directory })}
        </p>
      </div>
      {skill.state !== 'installed-elsewhere' && !isCurrent && (
        <button
          type="button"
          disabled={busy !== null}
          onClick={() => act('install-skill', verdane.installSkill)}
        >
          {busy === 'install-skill' ? <LoaderCircle className="spinning" /> : <Download />}
          {isInstalled
            ? t('settings.verdane.skill.update', { version: skill.pinnedVersion })
            : t('settings.verdane.skill.install')}
        </button>
      )}
      {isInstalled && (
        <IconButton
          title={t('settings.verdane.skill.remove')}
          disabled={busy !== null}
          onClick={() => act('remove-skill', verdane.removeSkill)}
        >
          <Trash2 />
        </IconButton>
      )}
    </div>
  )
}

const DocLink = ({ url, label }: { url: string; label: string }) => (
  <button type="button" className="quiet" onClick={() => openExternal(url)}>
    <ExternalLink />
    {label}
  </button>
)
