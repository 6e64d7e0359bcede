import { ExternalLink } from 'lucide-react'
import { IconButton } from '../../controls/icon-button'
import { openExternal } from '../../open-external'

export function PageButton({ title, url }: { title: string; url: string }) {
  return (
    <IconButton title={title} onClick={() => openExternal(url)}>
      <ExternalLink />
    </IconButton>
  )
}
