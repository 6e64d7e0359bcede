/** Whoever types pauses as long before something that opened by itself takes the keys. */
const PAUSE_MS = 700

let field: EventTarget | null = null
let lastKeyAt = Number.NEGATIVE_INFINITY
let isComposing = false

export const isTextField = (target: EventTarget | null): target is HTMLElement =>
  target instanceof HTMLElement && (target.matches('input, textarea') || target.isContentEditable)

/** Called once, before anything else listens for keys. */
export function watchTyping(): void {
  const note = ({ target }: Event) => {
    if (!isTextField(target)) return
    field = target
    lastKeyAt = performance.now()
  }
  window.addEventListener('input', note, { capture: true })
  window.addEventListener(
    'keydown',
    (event) => {
      // Who presses a shortcut wants what it opens.
      if (event.ctrlKey || event.altKey || event.metaKey) field = null
      else note(event)
    },
    { capture: true },
  )
  for (const type of ['compositionstart', 'compositionend'] as const) {
    window.addEventListener(
      type,
      (event) => {
        note(event)
        isComposing = type === 'compositionstart'
      },
      { capture: true },
    )
  }
}

/** Calls back once nobody types into the field that has the focus: mostly at once. */
export function afterTyping(callback: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const check = () => {
    clearTimeout(timer)
    const rest = isComposing ? PAUSE_MS : lastKeyAt + PAUSE_MS - performance.now()
    if (field && field === document.activeElement && rest > 0) {
      timer = setTimeout(check, rest)
      return
    }
    document.removeEventListener('focusin', check)
    callback()
  }
  // Tab leads out of the field, and so into what has opened.
  document.addEventListener('focusin', check)
  check()
  return () => {
    clearTimeout(timer)
    document.removeEventListener('focusin', check)
  }
}
