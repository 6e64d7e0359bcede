import type { TeamRoomScene } from './room-scene'

/** A frame that takes longer than this is drawn without a graphics card. */
const SLOW_FRAME_MS = 40
/** Longer than from one key to the next. */
const TYPING_REST_MS = 500
/** How often a still room is asked whether something moves: each frame would cost what a drawn one does. */
const STILL_MS = 50

/**
 * Draws the room again and again. Where that is slow, all else that the page draws waits for it: then
 * it rests as long as it took, and while someone types.
 */
export function startDrawLoop(scene: TeamRoomScene, canvas: HTMLCanvasElement): () => void {
  const gl = canvas.getContext('webgl2')!
  const start = performance.now()
  let drawing: { since: number; done: WebGLSync | null } | null = null
  let isSlow = false
  let restUntil = 0
  let request = requestAnimationFrame(tick)
  let timer: ReturnType<typeof setTimeout> | undefined

  function tick() {
    if (draw() === 'still') timer = setTimeout(tick, STILL_MS)
    else request = requestAnimationFrame(tick)
  }

  function draw(): 'still' | undefined {
    if (document.hidden) {
      drawing = null
      return
    }
    const now = performance.now()
    if (drawing) {
      const { since, done } = drawing
      if (done && gl.getSyncParameter(done, gl.SYNC_STATUS) !== gl.SIGNALED) return
      gl.deleteSync(done)
      drawing = null
      const took = now - since
      isSlow = took > SLOW_FRAME_MS
      if (isSlow) restUntil = Math.max(restUntil, now + took)
    }
    if (now < restUntil) return
    if (!scene.frame((now - start) / 1000)) return 'still'
    drawing = { since: now, done: gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0) }
    gl.flush()
  }

  function onKey() {
    const now = performance.now()
    if (!isSlow && !(drawing && now - drawing.since > SLOW_FRAME_MS)) return
    restUntil = Math.max(restUntil, now + TYPING_REST_MS)
  }
  window.addEventListener('keydown', onKey, true)
  return () => {
    cancelAnimationFrame(request)
    clearTimeout(timer)
    window.removeEventListener('keydown', onKey, true)
  }
}
