import './dialog.css'
import { EyeOff, X } from 'lucide-react'
import { Fragment, type ReactNode, type SyntheticEvent, useEffect, useId, useRef } from 'react'
import { visibleCode } from '../../shared/text/visible-text'
import { useTranslation } from '../i18n'
import { isImeComposing } from '../shortcuts'
import { IconButton } from './icon-button'
import { keepTabInside, topLayer, useModalFocus } from './modal-focus'
import { textPieces } from './text-pieces'

/**
 * Covers the window. Hidden, it keeps all that was typed into it. Only a press that begins and ends
 * beside the dialog counts as one on the backdrop: text is often selected beyond the dialog's edge.
 */
export function DialogOverlay({
  children,
  hidden = false,
  atTop = false,
  onBackdrop,
}: {
  children: ReactNode
  hidden?: boolean
  atTop?: boolean
  onBackdrop: () => void
}) {
  const beganHere = useRef(false)
  const isBackdrop = ({ target, currentTarget }: SyntheticEvent) => target === currentTarget
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the dialogs have keys of their own
    // biome-ignore lint/a11y/noStaticElementInteractions: a shortcut for the pointer
    <div
      className={`dialog-overlay${atTop ? ' dialog-at-top' : ''}`}
      hidden={hidden}
      onPointerDown={(event) => {
        beganHere.current = isBackdrop(event)
      }}
      onMouseDown={(event) => {
        // Whoever was writing goes on where they were.
        if (isBackdrop(event)) event.preventDefault()
      }}
      onPointerUp={(event) => {
        beganHere.current &&= isBackdrop(event)
      }}
      onClick={(event) => {
        const isWritten = event.currentTarget.querySelector('[data-written]') !== null
        if (beganHere.current && isBackdrop(event) && !isWritten) onBackdrop()
      }}
    >
      {children}
    </div>
  )
}

/** Escape hides it where that is possible, and cancels it elsewhere. */
export function DialogBox({
  prompt,
  children,
  onCancel,
  onEscape,
  hide,
  wide = false,
  hidden = false,
  unasked = false,
  closeTitle,
  isWritten = false,
  closeDisabled = false,
}: {
  /** Its first line is the heading. */
  prompt: string
  children: ReactNode
  onCancel: () => void
  /** Where Escape goes only one step back. */
  onEscape?: () => void
  hide?: { title: string; run: () => void }
  wide?: boolean
  hidden?: boolean
  /** Opened by itself: somebody who types goes on where they were. */
  unasked?: boolean
  closeTitle?: string
  /** Somebody has written in it at length: no stray key or press closes it. */
  isWritten?: boolean
  /** While the dialog waits for the end of what it has begun. */
  closeDisabled?: boolean
}) {
  const { t } = useTranslation()
  const box = useRef<HTMLDialogElement>(null)
  const headingId = useId()
  useModalFocus(box, { isShown: !hidden, unasked })
  const dismiss = onEscape ?? hide?.run ?? onCancel

  useEffect(() => {
    // Ahead of all others: the same key stops the turn that the dialog may be about.
    const onKeyDown = (event: KeyboardEvent) => {
      if (isImeComposing(event) || event.defaultPrevented || event.key !== 'Escape') return
      if (topLayer() !== box.current) return
      event.preventDefault()
      if (!isWritten && !closeDisabled) dismiss()
    }
    window.addEventListener('keydown', onKeyDown, { capture: true })
    return () => window.removeEventListener('keydown', onKeyDown, { capture: true })
  }, [dismiss, isWritten, closeDisabled])

  const { heading, body } = splitPromptText(prompt)
  return (
    <dialog
      ref={box}
      open
      className={`dialog-box${wide ? ' dialog-wide' : ''}`}
      aria-modal="true"
      aria-labelledby={headingId}
      data-written={isWritten || undefined}
      tabIndex={-1}
      onKeyDown={keepTabInside}
    >
      <div className="dialog-head">
        <h2 id={headingId}>
          <LongText text={heading} />
        </h2>
        {hide && (
          <IconButton title={hide.title} onClick={hide.run}>
            <EyeOff />
          </IconButton>
        )}
        <IconButton
          title={closeTitle ?? t('common.cancel')}
          disabled={closeDisabled}
          onClick={onCancel}
        >
          <X />
        </IconButton>
      </div>
      <div className="dialog-body">
        <PromptBody text={body} />
        {children}
      </div>
    </dialog>
  )
}

/** A block that nothing ends goes on to the end. */
const FENCED = /^(`{3,})(\w*)\n([\s\S]*?)(?:\n\1$|(?![\s\S]))/gm
/** Beyond it a hostile text could hold more blocks than the page draws in time. */
const MAX_FENCED_CHARS = 100_000

/** Keeps its line breaks; what stands between fences is code. */
export function PromptBody({ text = '' }: { text: string | undefined }) {
  const blocks = text.length > MAX_FENCED_CHARS ? [] : [...text.matchAll(FENCED)]
  let end = 0
  const parts = blocks.map(({ 0: block, 2: language, 3: code = '', index }) => {
    const before = text.slice(end, index)
    end = index + block.length
    return { before, code, isDiff: language === 'diff', index }
  })
  return (
    <>
      {parts.map(({ before, code, isDiff, index }) => (
        <Fragment key={index}>
          <DialogText text={before} />
          <DialogCode code={code} isDiff={isDiff} />
        </Fragment>
      ))}
      <DialogText text={text.slice(end)} />
    </>
  )
}

const DialogText = ({ text }: { text: string }) =>
  text.trim() ? (
    <p className="dialog-text">
      <LongText text={text.trim()} />
    </p>
  ) : null

/**
 * A single line of megabytes would hold the window for seconds. Whoever decides here must not be shown
 * another name or command than the one that counts.
 */
export function LongText({ text }: { text: string }) {
  const shown = visibleCode(text)
  const pieces = textPieces(shown)
  return pieces.length === 1
    ? shown
    : pieces.map((piece, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: pieces have no other identity
        <span key={index} className="dialog-piece">
          {piece}
        </span>
      ))
}

const SIGNS: Record<string, string> = { '+': 'added', '-': 'removed' }

function DialogCode({ code, isDiff }: { code: string; isDiff: boolean }) {
  const lines = isDiff ? code.split('\n') : []
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll what is longer than the box
    <pre className="dialog-code" tabIndex={0}>
      {isDiff ? (
        lines.map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other identity
          <div key={index} className={SIGNS[line.charAt(0)]}>
            <LongText text={line} />
          </div>
        ))
      ) : (
        <LongText text={code} />
      )}
    </pre>
  )
}

export function splitPromptText(text: string): { heading: string; body: string } {
  const trimmed = text.trim()
  const end = trimmed.indexOf('\n')
  if (end < 0) return { heading: trimmed, body: '' }
  return { heading: trimmed.slice(0, end).trim(), body: trimmed.slice(end).trim() }
}
