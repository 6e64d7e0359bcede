/*
 * Edits one theme as a draft that the whole window previews live. Each change makes a new draft
 * object, an effect applies it to the page, and the rows for derived colours read back what the
 * page computed. Saving writes the file, registers it and chooses it; a rename also moves the
 * settings off the old id and deletes the old file. When the editor unmounts, the preview ends
 * with the themes that are chosen at that moment, which after a save includes the new one.
 */
import './theme-editor.css'
import { RotateCcw } from 'lucide-react'
import { useEffect, useState } from 'react'
import {
  cssVarForSyntax,
  cssVarForToken,
  SEED_NAMES,
  SYNTAX_KEYS,
} from '../../../../shared/themes/tokens'
import type { ThemeFile, ThemeKind } from '../../../../shared/types/themes'
import { DialogBox, DialogOverlay } from '../../../controls/dialog'
import { IconButton } from '../../../controls/icon-button'
import { useAction } from '../../../controls/use-action'
import { t as translate, useTranslation } from '../../../i18n'
import { endThemePreview, previewTheme } from '../../../model/themes/apply-theme'
import {
  getRegisteredThemes,
  registerThemes,
  themeDisplayName,
} from '../../../model/themes/registry'
import { chooseThemes, themeSettings } from './theme-choice'
import {
  ADVANCED_TOKENS,
  copyName,
  MAX_NAME_LENGTH,
  normalizeHexColor,
  tokenLabel,
  toSaved,
  withOverride,
  withSeed,
  withSyntax,
} from './theme-draft'
import { leaveTheme } from './theme-references'

const KINDS: readonly ThemeKind[] = ['dark', 'light']
const MAX_DESCRIPTION_LENGTH = 280
/** "#" and eight digits. */
const MAX_COLOR_LENGTH = 9

interface EditorProps {
  baseTheme: ThemeFile
  /**
   * For a user's theme this is the id the save replaces; for a copy it serves only to find the
   * display name the new name is built from.
   */
  baseId: string
  /** Else the theme is a copy to start from. */
  isUserTheme: boolean
  onClose: () => void
  /**
   * Called only after a successful save, with null or a warning to show once the editor has
   * closed.
   */
  onSaved: (warning: string | null) => void
}

/** Answers a warning when the theme is saved but its old file is still there. */
async function saveTheme(draft: ThemeFile, editedId: string | undefined): Promise<string | null> {
  // Blank author and description are dropped here and not while typing, so the fields can stand
  // empty in the draft. The registry gets this same trimmed file.
  const file = toSaved(draft)
  // The answered id is the one to use from here on: it can differ from editedId after a rename.
  const { id } = await window.vellDesktop.themes.save(file, editedId)
  registerThemes([{ id, file }])
  // Follows the registration, so the id is known by the time it is applied.
  chooseThemes({ theme: id })
  // A new theme has no predecessor, and with an unchanged id the old file is the one just saved.
  // Going on in that case would delete the fresh theme.
  if (editedId === undefined || id === editedId) return null
  try {
    // Before the delete, so that the old file goes only once no setting names it. If saving the
    // settings fails, the file stays and the warning is shown.
    await leaveTheme(editedId, id)
    await window.vellDesktop.themes.delete(editedId)
    return null
  } catch {
    // The new theme is already saved and chosen, so a failed cleanup is told as a warning.
    // Throwing would keep the editor open as if nothing had been saved.
    return translate('themes.editor.renameCleanupWarning', { name: draft.name })
  }
}

/** The whole window shows the draft, until it is saved or dropped. */
export function ThemeEditor({ baseTheme, baseId, isUserTheme, onClose, onSaved }: EditorProps) {
  const { t } = useTranslation()
  // Runs once, on mount; a later change of the props doesn't reset the draft. A copy named after
  // "Dark" starts as "Dark Copy", or "Dark Copy 2" if that is taken.
  const [draft, setDraft] = useState<ThemeFile>(() =>
    isUserTheme
      ? baseTheme
      : {
          ...baseTheme,
          name: copyName(themeDisplayName(baseId, baseTheme.name), getRegisteredThemes()),
        },
  )
  // Null until the first effect has run, because the computed style tells nothing of the draft
  // before the preview is applied.
  const [shown, setShown] = useState<CSSStyleDeclaration | null>(null)
  const { isBusy, error, act } = useAction()
  // Only the name is checked here. Colours may be half typed, and refusing them is left to the
  // save, whose failure appears next to the buttons.
  const canSave = draft.name.trim() !== '' && !isBusy

  // The preview must come before the style is read, and setting the state brings the render in
  // which the rows show the new values.
  useEffect(() => {
    previewTheme(draft)
    // Live: it always tells what the page makes of the draft.
    setShown(getComputedStyle(document.documentElement))
  }, [draft])
  // Empty dependencies make this run on unmount only, not between two drafts. The settings are
  // read at that moment, not at mount, or a save would fall back to the theme chosen before it.
  useEffect(() => () => endThemePreview(themeSettings()), [])

  // Backdrop, cancel and close button end here. While a save runs they do nothing, so the editor
  // stays to show how it ended.
  const close = () => {
    if (!isBusy) onClose()
  }
  // If saveTheme rejects, onSaved isn't reached and the editor stays open with the draft intact.
  // Passing no id for a copy is what makes it a new theme.
  const save = () =>
    act(async () => onSaved(await saveTheme(draft, isUserTheme ? baseId : undefined)))
  // Gives an empty string before the first preview. Trimmed, since a custom property's value may
  // carry spaces that the picker and the label don't want.
  const colorOf = (variable: string) => shown?.getPropertyValue(variable).trim() ?? ''

  return (
    <DialogOverlay onBackdrop={close}>
      <DialogBox
        wide
        prompt={t(isUserTheme ? 'themes.editor.editTitle' : 'themes.editor.createTitle')}
        closeTitle={t('common.close')}
        closeDisabled={isBusy}
        onCancel={close}
      >
        <div className="theme-editor">
          <label>
            {t('themes.editor.nameLabel')}
            <input
              data-autofocus
              value={draft.name}
              maxLength={MAX_NAME_LENGTH}
              onChange={({ target }) => setDraft({ ...draft, name: target.value })}
            />
          </label>
          <fieldset>
            <legend>{t('themes.editor.kindLabel')}</legend>
            {KINDS.map((kind) => (
              <button
                key={kind}
                type="button"
                aria-pressed={draft.kind === kind}
                onClick={() => setDraft({ ...draft, kind })}
              >
                {t(`themes.kind.${kind}`)}
              </button>
            ))}
          </fieldset>
          <label>
            {t('themes.editor.authorLabel')}
            <input
              value={draft.author ?? ''}
              maxLength={MAX_NAME_LENGTH}
              placeholder={t('themes.editor.authorPlaceholder')}
              onChange={({ target }) => setDraft({ ...draft, author: target.value })}
            />
          </label>
          <label>
            {t('themes.editor.descriptionLabel')}
            <input
              value={draft.description ?? ''}
              maxLength={MAX_DESCRIPTION_LENGTH}
              placeholder={t('themes.editor.descriptionPlaceholder')}
              onChange={({ target }) => setDraft({ ...draft, description: target.value })}
            />
          </label>
        </div>
        <div className="theme-colors">
          {SEED_NAMES.map((seed) => {
            const label = t(`themes.editor.seedLabels.${seed}`)
            // Shared by the text field and the picker, so both write the same seed. The raw text
            // is kept: after "#1a" the field shows just that, and the picker shows black until the
            // colour is complete.
            const change = (value: string) => setDraft(withSeed(draft, seed, value))
            return (
              <div key={seed} className="theme-color">
                <span>{label}</span>
                <input
                  className="mono"
                  value={draft.seeds[seed]}
                  maxLength={MAX_COLOR_LENGTH}
                  spellCheck={false}
                  aria-label={label}
                  onChange={({ target }) => change(target.value)}
                />
                <ColorPicker label={label} value={draft.seeds[seed]} onPick={change} />
              </div>
            )
          })}
        </div>
        <details className="theme-pins">
          <summary>{t('themes.editor.advancedSummary')}</summary>
          {ADVANCED_TOKENS.map((token) => (
            <TokenPinRow
              key={token}
              label={tokenLabel(token)}
              effectiveValue={colorOf(cssVarForToken(token))}
              overrideValue={draft.overrides?.[token]}
              onPin={(color) => setDraft(withOverride(draft, token, color))}
              onReset={() => setDraft(withOverride(draft, token, null))}
            />
          ))}
        </details>
        <details className="theme-pins">
          <summary>{t('themes.editor.syntaxColorsSummary')}</summary>
          {SYNTAX_KEYS.map((key) => (
            <TokenPinRow
              key={key}
              label={tokenLabel(key)}
              effectiveValue={colorOf(cssVarForSyntax(key))}
              overrideValue={draft.syntax?.[key]}
              onPin={(color) => setDraft(withSyntax(draft, key, color))}
              onReset={() => setDraft(withSyntax(draft, key, null))}
            />
          ))}
        </details>
        <div className="dialog-actions">
          {error && (
            <p role="alert" className="notice error small">
              {error}
            </p>
          )}
          <button type="button" disabled={isBusy} onClick={close}>
            {t('common.cancel')}
          </button>
          <button type="button" className="primary" disabled={!canSave} onClick={save}>
            {isBusy ? t('themes.editor.savingLabel') : t('common.save')}
          </button>
        </div>
      </DialogBox>
    </DialogOverlay>
  )
}

/**
 * The native control takes six-digit colours only, so others are converted for display. Showing
 * black for "#11223344" doesn't change the draft; only a pick does.
 */
const ColorPicker = ({
  label,
  value,
  onPick,
}: {
  label: string
  value: string | undefined
  onPick: (color: string) => void
}) => (
  <input
    type="color"
    value={normalizeHexColor(value)}
    aria-label={label}
    onChange={({ target }) => onPick(target.value)}
  />
)

/**
 * One colour that normally derives from others. A pick pins it in the draft, and the reset removes
 * the pin, so the value is derived again.
 */
function TokenPinRow({
  label,
  effectiveValue,
  overrideValue,
  onPin,
  onReset,
}: {
  label: string
  /**
   * What the page currently computes, pinned or not. It can be a form the picker can't show, such
   * as rgb(), which is why it is also printed as text.
   */
  effectiveValue: string
  /**
   * Undefined means not pinned: the picker then starts from the effective value, and there is
   * nothing to reset.
   */
  overrideValue: string | undefined
  onPin: (color: string) => void
  onReset: () => void
}) {
  const { t } = useTranslation()
  return (
    <div className="theme-color">
      <span>{label}</span>
      <span className="mono small muted truncate" title={effectiveValue}>
        {effectiveValue}
      </span>
      <ColorPicker label={label} value={overrideValue ?? effectiveValue} onPick={onPin} />
      <IconButton
        title={t('themes.editor.resetToDerivedTitle')}
        label={`${label}: ${t('themes.editor.resetToDerivedTitle')}`}
        disabled={overrideValue === undefined}
        onClick={onReset}
      >
        <RotateCcw />
      </IconButton>
    </div>
  )
}
