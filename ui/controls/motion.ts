const STEP_MS = 200
const STEPS = 8

/**
 * Moves all that turns or pulses while something runs, for hours at times. An animation of the
 * browser's own wakes it for every frame, also when it moves only a few times a second.
 */
export function moveInSteps(): void {
  const moving = new Set<HTMLElement | SVGElement>()
  // Each says so itself when it appears: to look for them in a long conversation takes a while.
  document.addEventListener('animationstart', ({ animationName, target }) => {
    if (animationName === 'moving') moving.add(target as HTMLElement | SVGElement)
  })
  const wantsRest = matchMedia('(prefers-reduced-motion: reduce)')
  let step = 0
  setInterval(() => {
    if (wantsRest.matches || document.hidden) return
    step = (step + 1) % STEPS
    for (const element of moving) {
      if (element.isConnected && element.matches('.spinning, .pulsing')) {
        element.style.setProperty('--step', String(step))
      } else {
        moving.delete(element)
      }
    }
  }, STEP_MS)
}
