import { PanelLeftOpen } from 'lucide-react'
import { useRef } from 'react'
import { useTranslation } from '../i18n'
import { useAppStore } from '../store'
import { useComposerFocusAfter } from './composer-focus'
import { IconButton } from './icon-button'

/** Stands wherever the sidebar can be called back from, and goes with that. */
export function ShowSidebarButton() {
  const { t } = useTranslation()
  const toggleSidebar = useAppStore((state) => state.toggleSidebar)
  const button = useRef<HTMLButtonElement>(null)
  useComposerFocusAfter(button)
  return (
    <IconButton ref={button} title={t('common.showSidebar')} onClick={toggleSidebar}>
      <PanelLeftOpen />
    </IconButton>
  )
}
