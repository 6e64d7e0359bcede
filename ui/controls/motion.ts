const STEP_MS = 200
const STEPS = 8

/**
 * Moves all that turns or pulses while something runs, for hours at times. An animation of the
 * browser's own wakes it for every frame, also when it moves only a few times a second.
 */
export function moveInSteps(): void {
  const moving = ['spinning', 'pulsing'].map((name) => document.getElementsByClassName(name))
  const wantsRest = matchMedia('(prefers-reduced-motion: reduce)')
  let step = 0
  setInterval(() => {
    if (wantsRest.matches || document.hidden) return
    step = (step + 1) % STEPS
    for (const element of moving.flatMap((elements) => [...elements])) {
      ;(element as HTMLElement | SVGElement).style.setProperty('--step', String(step))
    }
  }, STEP_MS)
}
