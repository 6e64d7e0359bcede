import { ExternalLink } from 'lucide-react'
import { IconButton } from '../controls/icon-button'
import { inBackground } from '../failures'

export const openPage = (url: string) => inBackground(window.vellDesktop.system.openExternal(url))

export function PageButton({ title, url }: { title: string; url: string }) {
  return (
    <IconButton title={title} onClick={() => openPage(url)}>
      <ExternalLink />
    </IconButton>
  )
}
