import { Check } from 'lucide-react'
import { IconButton } from '../../../controls/icon-button'
import { SettingsRow, useRowLabel } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import { type SizeSetting, useSetting, useSettingsForm } from '../form'

const MIN_SIZE = 10
const MAX_SIZE = 20

export function FontSizes() {
  const { t } = useTranslation()
  return (
    <>
      <SettingsRow
        label={t('settings.uiFontSize.label')}
        description={t('settings.uiFontSize.description')}
      >
        <SizeSlider
          name="fontSize"
          onConfirm={(size) => {
            document.documentElement.style.fontSize = `${size}px`
          }}
        />
      </SettingsRow>
      <SettingsRow
        label={t('settings.terminalFontSize.label')}
        description={t('settings.terminalFontSize.description')}
      >
        <SizeSlider name="terminalFontSize" />
      </SettingsRow>
      <SettingsRow
        label={t('settings.codeEditorFontSize.label')}
        description={t('settings.codeEditorFontSize.description')}
      >
        <SizeSlider name="codeEditorFontSize" />
      </SettingsRow>
    </>
  )
}

/** Moving it changes nothing yet: a page that grows under the pointer can't be set. */
function SizeSlider({
  name,
  onConfirm,
}: {
  name: SizeSetting
  onConfirm?: (size: number) => void
}) {
  const { t } = useTranslation()
  const [drafted, draft] = useSetting(name)
  const { sizes, moveSize } = useSettingsForm()
  const size = sizes[name] ?? drafted
  return (
    <div className="settings-line settings-size">
      <input
        type="range"
        min={MIN_SIZE}
        max={MAX_SIZE}
        value={size}
        aria-labelledby={useRowLabel()}
        onChange={({ target }) => moveSize(name, target.valueAsNumber)}
      />
      <output>{size}</output>
      <IconButton
        title={t('common.confirm')}
        onClick={() => {
          onConfirm?.(size)
          draft(size)
        }}
      >
        <Check />
      </IconButton>
    </div>
  )
}
