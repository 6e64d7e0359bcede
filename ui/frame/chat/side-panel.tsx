import { X } from 'lucide-react'
import { useRef } from 'react'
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
  const root = useRef<HTMLDivElement>(null)
  useComposerFocusAfter(root)
  return (
    <div
      ref={root}
      className={`chat-side-panel chat-side-panel-${placement}`}
      style={{ gridArea: PANE_GRID_AREA.sidePanel, width: isBeside ? contentWidth : undefined }}
    >
      {isBeside && <ResizeHandle onResize={resizePanel} />}
      {Panel && (
        <div className="chat-side-content">
          <Panel onClose={close} />
        </div>
      )}
      {(showEditor || showImage) && (
        <div className="chat-side-content">
          {showEditor && <FilePreview />}
          {showImage && <ImageViewer />}
        </div>
      )}
      {showFileTree && (
        <>
          {!fileTreeOnly && <ResizeHandle onResize={resizeFileTree} />}
          <div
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
          </div>
        </>
      )}
    </div>
  )
}
