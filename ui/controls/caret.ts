const REST_AFTER_MS = 10_000

/** A caret that blinks has the window drawn twice a second, all day: it rests while nobody types. */
export function restCaret(): void {
  const { classList } = document.documentElement
  let timer: ReturnType<typeof setTimeout> | undefined
  const wake = () => {
    clearTimeout(timer)
    timer = setTimeout(() => classList.add('caret-rests'), REST_AFTER_MS)
    classList.remove('caret-rests')
  }
  for (const type of ['keydown', 'input', 'focusin', 'pointerdown']) {
    window.addEventListener(type, wake, { capture: true, passive: true })
  }
}
