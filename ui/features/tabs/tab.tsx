import { X } from 'lucide-react'
import { type HTMLAttributes, type MouseEvent, type ReactNode, useEffect, useRef } from 'react'
import { useComposerFocusAfter } from '../../controls/composer-focus'
import { IconButton } from '../../controls/icon-button'
import { bringIntoSight } from './tab-strip'

/** Else it starts to scroll the strip and, on Linux, pastes what was last marked. */
function preventMiddleButton(event: MouseEvent) {
  if (event.button === 1) event.preventDefault()
}

/** One tab with its close button; a middle click closes it too. */
export function Tab({
  children,
  title,
  isCurrent,
  onOpen,
  onClose,
  closeButton,
  className = '',
  ...container
}: {
  children: ReactNode
  title: string
  isCurrent: boolean
  onOpen?: () => void
  onClose: () => void
  /** Without it only the middle click closes. */
  closeButton?: { title: string; label: string }
} & HTMLAttributes<HTMLDivElement>) {
  const tab = useRef<HTMLDivElement>(null)
  useComposerFocusAfter(tab)
  useEffect(() => {
    if (isCurrent) bringIntoSight(tab.current)
  }, [isCurrent])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: for the pointer; keys have the buttons
    <div
      {...container}
      ref={tab}
      className={`tab ${className}`}
      data-current={isCurrent || undefined}
      onMouseDown={preventMiddleButton}
      onMouseUp={preventMiddleButton}
      onAuxClick={(event) => {
        if (event.button !== 1) return
        event.preventDefault()
        onClose()
      }}
    >
      <button
        type="button"
        className="quiet tab-open"
        title={title}
        aria-current={isCurrent ? 'page' : undefined}
        onClick={onOpen}
      >
        {children}
      </button>
      {closeButton && (
        <IconButton
          {...closeButton}
          className="on-hover tab-close"
          // A drag that starts here moves no tab.
          draggable
          onDragStart={(event) => {
            event.preventDefault()
            event.stopPropagation()
          }}
          onClick={onClose}
        >
          <X />
        </IconButton>
      )}
    </div>
  )
}
