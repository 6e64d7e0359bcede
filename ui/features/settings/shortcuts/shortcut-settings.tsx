/*
 * Lets the user record, disable and reset keyboard shortcuts, one read-only input per action. A
 * focused input is recording: record turns the key press into a binding, tests it against the
 * other shortcuts and then either drafts it or keeps it as a refusal. Accepted changes go through
 * change into the form's draft, so this component stores nothing itself. A refused binding never
 * enters the draft; its message stands beside the action, while a problem in the draft as a whole
 * is shown below the list.
 */
import './shortcuts.css'
import { RotateCcw } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import {
  DEFAULT_KEYBOARD_SHORTCUTS,
  SHORTCUT_ACTIONS,
  shortcutProblem,
} from '../../../../shared/settings/shortcuts'
import type { KeyboardShortcuts, ShortcutAction } from '../../../../shared/types/settings'
import { useTranslation } from '../../../i18n'
import { captureShortcut, formatShortcut, isImeComposing } from '../../../shortcuts'
import { useSetting } from '../form'
import { actionLabel, problemText, refusalText, type ShortcutRefusal } from './shortcut-texts'

const MODIFIER_KEYS = ['Control', 'Meta', 'Alt', 'Shift']

export function ShortcutSettings() {
  const { t } = useTranslation()
  const [shortcuts, draft] = useSetting('shortcuts')
  const [recording, setRecording] = useState<ShortcutAction | null>(null)
  const [refusal, setRefusal] = useState<ShortcutRefusal | null>(null)
  const { platform } = window.vellDesktop.system
  const problem = shortcutProblem(shortcuts, platform)

  // Any accepted change, including disable and reset, makes an earlier refusal out of date.
  function change(next: KeyboardShortcuts) {
    setRefusal(null)
    draft(next)
  }

  function record(event: KeyboardEvent<HTMLInputElement>, action: ShortcutAction) {
    const { nativeEvent: press, currentTarget: field } = event
    // Tab keeps its usual effect, so the keyboard can still move focus out of a recording field.
    if (press.key === 'Tab') return
    event.preventDefault()
    event.stopPropagation()
    // Escape gives up recording and can't be recorded itself; the blur ends the recording state.
    if (press.key === 'Escape') {
      setRefusal(null)
      field.blur()
      return
    }
    // These presses don't make a shortcut yet: holding Control and then pressing K arrives as two
    // events, and only the second gets past this line.
    if (press.repeat || isImeComposing(press) || MODIFIER_KEYS.includes(press.key)) return
    const binding = captureShortcut(press, platform)
    const next = { ...shortcuts, [action]: binding }
    // The whole set is tested with the new binding in place, because a clash only shows against
    // the other actions. A press that gives no binding counts as invalid here; without this, its
    // null would be drafted and disable the action.
    const found = binding ? shortcutProblem(next, platform) : { kind: 'invalid' as const, action }
    // The field keeps its focus after a refusal, so another combination can be tried at once.
    if (found) return setRefusal({ action, binding, problem: found })
    change(next)
    field.blur()
  }

  return (
    <div className="shortcut-settings" data-shortcut-recorder>
      <p className="muted small">{t('settings.shortcuts.description')}</p>
      {SHORTCUT_ACTIONS.map((action) => {
        const id = `shortcut-${action}`
        const label = actionLabel(action, t)
        const binding = shortcuts[action]
        // There is one refusal at a time, shown only beside the action it belongs to.
        const refused = refusal?.action === action ? refusal : null
        return (
          <div key={action} className="shortcut-line">
            <label htmlFor={id}>{label}</label>
            <input
              id={id}
              readOnly
              value={
                recording === action
                  ? t('settings.shortcuts.pressKeys')
                  : binding
                    ? formatShortcut(binding, platform)
                    : t('settings.shortcuts.disabled')
              }
              aria-invalid={refused !== null}
              aria-describedby={refused ? `${id}-refusal` : undefined}
              onFocus={() => {
                setRecording(action)
                setRefusal(null)
              }}
              onBlur={() => setRecording(null)}
              onKeyDown={(event) => record(event, action)}
            />
            <button
              type="button"
              disabled={!binding}
              aria-label={t('settings.shortcuts.disableAction', { action: label })}
              onClick={() => change({ ...shortcuts, [action]: null })}
            >
              {t('settings.shortcuts.disable')}
            </button>
            {refused && (
              <p id={`${id}-refusal`} role="alert" className="notice error small">
                {refusalText(refused, t, platform)}
              </p>
            )}
          </div>
        )
      })}
      {problem && (
        <p role="alert" className="notice error small">
          {problemText(problem, t)}
        </p>
      )}
      <button type="button" onClick={() => change({ ...DEFAULT_KEYBOARD_SHORTCUTS })}>
        <RotateCcw />
        {t('settings.shortcuts.reset')}
      </button>
    </div>
  )
}
