/** Two clicks within it are a double click, and the second one must find the same word. */
const DOUBLE_CLICK_MS = 500

/**
 * Whoever marks text would also mark what moves under the pointer. So what follows its end rests while it
 * is pressed, and follows on after a plain click, or as soon as nothing is marked any more.
 */
export function restUnderPointer(view: HTMLElement, showEnd: () => void) {
  let pressed: Element | null = null
  /** Where the view stays while its end moves on. */
  let restsAt: number | null = null

  function followOn(): void {
    if (restsAt === null) return
    restsAt = null
    showEnd()
  }
  function followOnLater(): void {
    if (restsAt === null) return
    setTimeout(() => {
      if (!pressed && getSelection()!.isCollapsed) followOn()
    }, DOUBLE_CLICK_MS)
  }

  function leaveToReader(): void {
    if (view.scrollTop !== restsAt) restsAt = null
  }
  function press({ button, target }: PointerEvent): void {
    pressed = button === 0 ? (target as Element) : null
  }
  function release({ target }: Event): void {
    const clicked = pressed?.closest('button')
    pressed = null
    // At once, or the end would take what the click unfolds out of sight.
    if (clicked?.contains(target as Node)) followOn()
    else followOnLater()
  }

  const listening = new AbortController()
  const { signal } = listening
  view.addEventListener('pointerdown', press, { signal })
  view.addEventListener('scroll', leaveToReader, { signal })
  for (const type of ['pointerup', 'pointercancel']) {
    window.addEventListener(type, release, { signal })
  }
  document.addEventListener('selectionchange', followOnLater, { signal })

  return {
    /** Asked each time that the end has moved on. */
    rests(): boolean {
      if (pressed) restsAt ??= view.scrollTop
      return restsAt !== null
    },
    stop(): void {
      restsAt = null
      listening.abort()
    },
  }
}
