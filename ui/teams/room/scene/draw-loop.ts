import type { TeamRoomScene } from './room-scene'

/** A frame that takes longer than this is drawn without a graphics card. */
const SLOW_FRAME_MS = 40

/**
 * Draws the room again and again. Where that is slow, everything else of the page waits for it, so it
 * rests as long as it took.
 */
export function startDrawLoop(scene: TeamRoomScene, canvas: HTMLCanvasElement): () => void {
  const gl = canvas.getContext('webgl2')!
  const start = performance.now()
  let drawing: { since: number; done: WebGLSync | null } | null = null
  let restUntil = 0
  let request = requestAnimationFrame(tick)

  function tick() {
    request = requestAnimationFrame(tick)
    if (document.hidden || gl.isContextLost()) {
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
      if (took > SLOW_FRAME_MS) restUntil = now + took
    }
    if (now < restUntil || !scene.frame((now - start) / 1000)) return
    drawing = { since: now, done: gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0) }
    gl.flush()
  }
  return () => cancelAnimationFrame(request)
}
