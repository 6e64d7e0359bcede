import { X } from 'lucide-react'
import { type ComponentProps, useRef } from 'react'
import { useComposerFocusAfter } from '../../controls/composer-focus'
import { IconButton } from '../../controls/icon-button'
import { ResizeHandle } from '../../controls/resize-handle'
import { inBackground } from '../../failures'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { CHAT_PANES } from '../panes'
import { PANE_GRID_AREA, type PanePlacement } from './pane-layout'
import type { SidePanelState } from './use-chat-panes'

const close = () => inBackground(useAppStore.getState().setChatSidePanel(null))

/** From right to left: the file tree at the edge, the preview beside it, or one panel alone. */
export function SidePanel({
  placement,
  panes: { showFileTree, showEditor, showImage },
  metrics: { fileTreeOnly, contentWidth, filePaneWidth },
  resizePanel,
  resizeFileTree,
}: SidePanelState & { placement: PanePlacement }) {
  const { t } = useTranslation()
  const panel = useAppStore((state) => state.chatSidePanel)
  const { files: FileTree, filePreview: FilePreview, imagePreview: ImageViewer } = CHAT_PANES
  const Panel = panel && panel !== 'files' ? CHAT_PANES[panel] : undefined
  const isBeside = placement === 'beside'
  return (
    <div
      className={`chat-side-panel chat-side-panel-${placement}`}
      style={{ gridArea: PANE_GRID_AREA.sidePanel, width: isBeside ? contentWidth : undefined }}
    >
      {isBeside && <ResizeHandle onResize={resizePanel} />}
      {Panel && (
        <SideContent key={panel} className="chat-side-content">
          <Panel onClose={close} />
        </SideContent>
      )}
      {(showEditor || showImage) && (
        <SideContent className="chat-side-content">
          {showEditor && <FilePreview />}
          {showImage && <ImageViewer />}
        </SideContent>
      )}
      {showFileTree && (
        <>
          {!fileTreeOnly && <ResizeHandle onResize={resizeFileTree} />}
          <SideContent
            className={fileTreeOnly ? 'chat-side-content' : 'chat-file-tree'}
            style={{ width: fileTreeOnly ? undefined : filePaneWidth }}
          >
            {fileTreeOnly && (
              <IconButton
                className="chat-side-close"
                title={t('chat.closeFileTree')}
                onClick={close}
              >
                <X />
              </IconButton>
            )}
            <FileTree />
          </SideContent>
        </>
      )}
    </div>
  )
}

/** Each may close alone, and whoever had the keys there writes on in the message box. */
function SideContent(props: ComponentProps<'div'>) {
  const root = useRef<HTMLDivElement>(null)
  useComposerFocusAfter(root)
  return <div ref={root} {...props} />
}
