import { everyFull } from './ticks'

const STEPS_A_SECOND = 3
const STEP_MS = 1000 / STEPS_A_SECOND
/** Whole turns, also of what moves once a second. */
const ROUND = 8 * STEPS_A_SECOND

/**
 * Moves all that turns or pulses while something runs, for hours at times. An animation of the
 * browser's own wakes it for every frame, also when it moves only a few times a second.
 */
export function moveInSteps(): void {
  const moving = new Set<HTMLElement | SVGElement>()
  const wantsRest = matchMedia('(prefers-reduced-motion: reduce)')
  let stop: (() => void) | undefined

  const move = () => {
    for (const element of moving) {
      if (!element.isConnected || !element.matches('.spinning, .pulsing')) moving.delete(element)
    }
    if (moving.size === 0) {
      stop?.()
      stop = undefined
    }
    if (wantsRest.matches || document.hidden) return
    const step = Math.round(Date.now() / STEP_MS) % ROUND
    const isFullSecond = step % STEPS_A_SECOND === 0
    // Behind a dialog each step has the whole window blurred anew, for as long as that waits.
    const view = document.querySelector('.dialog-overlay') ? 'dialog' : 'main, dialog'
    for (const element of moving) {
      // What stands around the view is seen from the corner of the eye: it keeps the seconds.
      if (isFullSecond || element.closest(view)) {
        element.style.setProperty('--step', String(step))
      }
    }
  }

  // Each says so itself when it appears: to look for them in a long conversation takes a while.
  document.addEventListener('animationstart', ({ animationName, target }) => {
    if (animationName !== 'moving') return
    moving.add(target as HTMLElement | SVGElement)
    stop ??= everyFull(STEP_MS, move)
  })
}
