import './pickers.css'
import { Check, ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { PERMISSION_MODES } from '../../../../shared/settings/app-settings'
import type { PermissionMode } from '../../../../shared/types/permissions'
import { usePopover } from '../../../controls/use-popover'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { selectAgentLabel } from '../../../store/labels'
import { fitAbove } from '../popups/fit-above'
import { DEFAULT_PERMISSION_MODE, getPermissionModeDescription } from './permission-modes'

/** What the agents may do without asking. */
export function ComposerPermissionMenu({
  value: mode = DEFAULT_PERMISSION_MODE,
  onChange,
  explains = false,
}: {
  value: PermissionMode | undefined
  onChange: (mode: PermissionMode) => Promise<void>
  /** Where there is room to say what each mode means. */
  explains?: boolean
}) {
  const { t } = useTranslation()
  const agent = useAppStore(selectAgentLabel)
  const [isSaving, setSaving] = useState(false)
  const { root, isOpen, open, close, closeToComposer } = usePopover()

  async function choose(next: PermissionMode) {
    // The row can't keep the focus, and a question in between has to give it back.
    root.current?.querySelector('button')?.focus()
    setSaving(true)
    try {
      await onChange(next)
      closeToComposer()
    } catch {
      // The menu stays, and with it the mode in force.
    } finally {
      setSaving(false)
    }
  }

  return (
    <div
      ref={root}
      className={`composer-picker permission-menu${explains ? ' permission-menu-explained' : ''}`}
    >
      <button
        type="button"
        className={`quiet ${mode === 'trusted' ? 'warning' : ''}`}
        title={getPermissionModeDescription(t, mode, agent).replace(/\.$/, '')}
        aria-expanded={isOpen}
        onClick={isOpen ? close : open}
      >
        <span className="truncate composer-wide">{t(`permissionMode.${mode}.label`)}</span>
        <span className="truncate composer-narrow">{t(`permissionMode.${mode}.shortLabel`)}</span>
        <ChevronDown className="composer-picker-chevron" />
      </button>
      {isOpen && (
        <div ref={explains ? undefined : fitAbove} className="composer-picker-popup menu">
          <div className="composer-picker-heading">{t('composer.permissionMenu.title')}</div>
          {PERMISSION_MODES.map((option) => (
            <button
              key={option}
              type="button"
              disabled={isSaving}
              aria-current={option === mode}
              onClick={() => choose(option)}
            >
              <span>
                {t(`permissionMode.${option}.label`)}
                {explains && (
                  <small className="muted">{getPermissionModeDescription(t, option, agent)}</small>
                )}
              </span>
              {option === mode && <Check />}
            </button>
          ))}
        </div>
      )}
    </div>
  )
}
