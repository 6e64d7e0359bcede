import { Download, LoaderCircle } from 'lucide-react'
import { useState } from 'react'
import { useBusy } from '../../controls/use-busy'
import { useTranslation } from '../../i18n'
import { isImeComposing } from '../../shortcuts'
import { useAppStore } from '../../store'

/** Installs whatever source is typed. */
export function InstallBar() {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  const { isBusy, run } = useBusy()
  const spec = text.trim()
  const placeholder = t('packages.installBar.placeholder')

  async function install() {
    if (isBusy || !spec) return
    await run(useAppStore.getState().installPackage(spec))
    // What was typed meanwhile stays.
    setText((now) => (now.trim() === spec ? '' : now))
  }

  return (
    <div className="install-bar">
      <input
        className="mono"
        aria-label={placeholder}
        placeholder={placeholder}
        spellCheck={false}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Enter' && !isImeComposing(event.nativeEvent)) void install()
        }}
      />
      <button type="button" className="primary" disabled={isBusy || !spec} onClick={install}>
        {isBusy ? <LoaderCircle className="spinning" /> : <Download />}
        {t('common.install')}
      </button>
    </div>
  )
}
