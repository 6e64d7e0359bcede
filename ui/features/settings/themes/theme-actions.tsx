/*
 * Offers the actions on custom themes: copy, edit, import, export, install from an address, browse
 * the gallery and delete. The drafted theme setting decides what they work on, and edit and delete
 * appear only for a registered theme that isn't built in. Import, export, install and delete run
 * through one wrapper, which turns their answers and failures into the single message below the
 * form. Import and install note the chosen theme before they wait, so a late arrival doesn't
 * override a newer choice. Copy and edit only open the editor, which saves by itself.
 */
import { Download, Images, Palette, Pencil, Trash2, Upload } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import type { ThemeEntry } from '../../../../shared/types/themes'
import { SettingsRow } from '../../../controls/settings-row'
import { useBusy } from '../../../controls/use-busy'
import { formatIpcError } from '../../../failures'
import { useTranslation } from '../../../i18n'
import {
  isBuiltinThemeId,
  registeredOrFallback,
  registeredTheme,
  resolveThemeId,
} from '../../../model/themes/registry'
import { useAppStore } from '../../../store'
import { useSetting } from '../form'
import { beginThemeArrival } from './theme-choice'
import { ThemeEditor } from './theme-editor'
import { ThemeGallery } from './theme-gallery'
import { leaveTheme } from './theme-references'

const EXAMPLE_URL = 'https://themes.vell-corvane.example/themes/harbour/theme.json'

/**
 * A canceled answer is not a failure: it leaves the message as it was, while any other refusal
 * replaces it, or clears it when no error text came along.
 */
type Answer = { ok: true } | { ok: false; error?: string; canceled?: boolean }

/** Themes of one's own: made, changed, fetched, given away and deleted. */
export function ThemeActions() {
  const { t } = useTranslation()
  const [theme] = useSetting('theme')
  const [message, setMessage] = useState<string | null>(null)
  // Non-null means the editor is open. It holds the entry as it was at the click, so a later
  // change of the theme setting doesn't swap the theme under the editor.
  const [edited, setEdited] = useState<(ThemeEntry & { isUserTheme: boolean }) | null>(null)
  const [isGalleryOpen, setGalleryOpen] = useState(false)
  const [url, setUrl] = useState('')
  const { isBusy, run } = useBusy()
  // Both tests are needed: an id that isn't registered has no file to edit, and a built-in one is
  // registered but isn't the user's own.
  const isOwn = registeredTheme(theme) !== undefined && !isBuiltinThemeId(theme)
  const { themes } = window.vellDesktop
  const { loadSettings, requestConfirm } = useAppStore.getState()

  /** Runs one action at a time, and tells why it failed. A dismissed dialog changes nothing. */
  const act = (work: () => Promise<Answer>) =>
    run(
      work().then(
        (answer) => {
          if (answer.ok) setMessage(null)
          else if (!answer.canceled) setMessage(answer.error ?? null)
        },
        (error) => setMessage(formatIpcError(error)),
      ),
    )

  // The setting is resolved to a concrete theme first, since a copy needs a file to start from.
  // With isUserTheme false the editor proposes a free name and saves without an old id, so the
  // source theme isn't replaced.
  const createCopy = () =>
    setEdited({ ...registeredOrFallback(resolveThemeId(theme)), isUserTheme: false })

  // Takes the setting's id unresolved, because the editor later compares this id with the one the
  // save answers to find out whether the theme was renamed.
  const edit = () => {
    const file = registeredTheme(theme)
    if (file) setEdited({ id: theme, file, isUserTheme: true })
    else setMessage(t('settings.theme.editNotFoundError'))
  }

  const importTheme = () =>
    act(async () => {
      // Must come before the wait: it remembers the theme chosen now. If the user picks another
      // one while the import runs, the new theme is registered but not chosen.
      const arrive = beginThemeArrival()
      const answer = await themes.import()
      if (answer.ok) arrive(answer.theme)
      return answer
    })

  const exportTheme = () =>
    act(async () => {
      // Resolved first, unlike in edit, so that export also works when the setting doesn't name a
      // theme file directly.
      const file = registeredTheme(resolveThemeId(theme))
      if (!file) return { ok: false, error: t('settings.theme.exportNotFoundError') }
      return themes.export(file)
    })

  const install = (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    const address = url.trim()
    // A blank address is dropped silently, with no message.
    if (!address || isBusy) return
    void act(async () => {
      const arrive = beginThemeArrival()
      const answer = await themes.installFromUrl(address)
      if (answer.ok) {
        arrive(answer.theme)
        // Empties the field only if it still holds the address just installed, spaces at the ends
        // aside. Whatever was typed during the download stays.
        setUrl((typed) => (typed.trim() === address ? '' : typed))
      }
      return answer
    })
  }

  async function deleteTheme() {
    const isWanted = await requestConfirm({
      title: t('settings.theme.deleteConfirmTitle'),
      message: t('settings.theme.deleteConfirmMessage', {
        themeName: registeredTheme(theme)?.name ?? theme,
      }),
      confirmLabel: t('common.delete'),
      danger: true,
    })
    // The question is asked outside act, so declining it touches neither the message nor the
    // theme.
    if (!isWanted) return
    await act(async () => {
      // The file goes first: if that fails, the settings still name a theme that exists. The id
      // comes from the render in which the button was clicked, so a choice made during the
      // question doesn't change which theme is deleted.
      await themes.delete(theme)
      // A null successor puts the default themes in place of this one. The settings are loaded
      // again even when leaving fails, and that failure still reaches the message.
      await leaveTheme(theme, null).finally(loadSettings)
      return { ok: true }
    })
  }

  return (
    <>
      <SettingsRow
        label={t('settings.customTheme.label')}
        description={t('settings.customTheme.description')}
      >
        <button type="button" disabled={isBusy} onClick={createCopy}>
          <Palette />
          {t('settings.customTheme.createButton')}
        </button>
        {isOwn && (
          <button type="button" disabled={isBusy} onClick={edit}>
            <Pencil />
            {t('settings.customTheme.editButton')}
          </button>
        )}
      </SettingsRow>
      <SettingsRow
        stack
        label={t('settings.themeActions.label')}
        description={t('settings.themeActions.description')}
      >
        <div className="settings-line">
          <button type="button" disabled={isBusy} onClick={importTheme}>
            <Upload />
            {t('common.import')}
          </button>
          <button type="button" disabled={isBusy} onClick={exportTheme}>
            <Download />
            {t('common.export')}
          </button>
          <button type="button" onClick={() => setGalleryOpen(true)}>
            <Images />
            {t('settings.themeActions.browseGalleryButton')}
          </button>
          {isOwn && (
            <button type="button" disabled={isBusy} onClick={deleteTheme}>
              <Trash2 />
              {t('common.delete')}
            </button>
          )}
        </div>
        <form className="settings-line" onSubmit={install}>
          <input
            value={url}
            inputMode="url"
            spellCheck={false}
            placeholder={EXAMPLE_URL}
            aria-label={t('settings.themeActions.label')}
            onChange={({ target }) => setUrl(target.value)}
          />
          <button type="submit" disabled={isBusy}>
            {t('common.install')}
          </button>
        </form>
        {message && (
          <p role="alert" className="notice error small">
            {message}
          </p>
        )}
      </SettingsRow>
      {edited && (
        <ThemeEditor
          baseTheme={edited.file}
          baseId={edited.id}
          isUserTheme={edited.isUserTheme}
          onClose={() => setEdited(null)}
          onSaved={(warning) => {
            // Null after a clean save, which also clears an older message; otherwise it says that
            // the old file of a renamed theme remained.
            setMessage(warning)
            setEdited(null)
            // The next start begins in its colours too.
            void loadSettings()
          }}
        />
      )}
      {isGalleryOpen && <ThemeGallery onClose={() => setGalleryOpen(false)} />}
    </>
  )
}
