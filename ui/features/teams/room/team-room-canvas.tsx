/*
 * Ties the imperative 3D scene to React. One effect creates the scene on the canvas, runs its draw
 * loop and follows its size; a second one hands over new data without rebuilding anything. The
 * scene lives in a ref, which is null whenever there is nothing to draw on, so every use of it is
 * optional. If the graphics context is lost, the scene is torn down and built anew once the
 * browser restores it. Where it can't be created, a notice takes the canvas's place.
 */
import { Crosshair, Minus, Plus } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { IconButton } from '../../../controls/icon-button'
import { useTranslation } from '../../../i18n'
import type { RoomAgent, RoomHandoff, RoomProgress } from './model/types'
import { useRoomTheme } from './room-theme'
import { startDrawLoop } from './scene/draw-loop'
import { createTeamRoomScene, type RoomSceneData, type TeamRoomScene } from './scene/room-scene'
import { useRoomPointer } from './use-room-pointer'

const ZOOM_IN = 1.15
const ZOOM_OUT = 0.85

interface TeamRoomCanvasProps {
  agents: RoomAgent[]
  progress: RoomProgress
  handoff: RoomHandoff | null
  reducedMotion: boolean
  onPick: (agent: RoomAgent) => void
}

export function TeamRoomCanvas({ onPick, ...shown }: TeamRoomCanvasProps) {
  const { agents, progress, handoff, reducedMotion } = shown
  const { t } = useTranslation()
  const theme = useRoomTheme()
  const canvas = useRef<HTMLCanvasElement>(null)
  const scene = useRef<TeamRoomScene>(null)
  // Holds the newest data for `start`, which may run again long after the first render. The value
  // given here counts only for the first one.
  const data = useRef<RoomSceneData>({ ...shown, theme })
  const [status, setStatus] = useState<'drawn' | 'lost' | 'failed'>('drawn')
  const { tip, handlers } = useRoomPointer(scene, agents, onPick)

  // Runs once for each mount, because another scene for every change would lose the camera's
  // position. It therefore reads data through refs and not from the props it closed over.
  useEffect(() => {
    const surface = canvas.current!
    const resize = () => scene.current?.resize(surface.clientWidth, surface.clientHeight)
    const observer = new ResizeObserver(resize)
    // Does nothing until a loop has started, so `stop` can also be called after a failed start.
    let stopDrawing = () => {}

    function start() {
      try {
        const created = createTeamRoomScene(surface, data.current)
        // Has to be set before `resize`, which reaches the scene through the ref. The size is then
        // known before the loop asks for its first frame.
        scene.current = created
        resize()
        stopDrawing = startDrawLoop(created, surface)
        observer.observe(surface)
        setStatus('drawn')
      } catch {
        setStatus('failed')
      }
    }
    function stop() {
      // The loop ends first, so that no frame reaches a scene that has been disposed of. With the
      // ref at null, later updates and zoom clicks do nothing.
      stopDrawing()
      observer.disconnect()
      scene.current?.dispose()
      scene.current = null
    }
    function onLost(event: Event) {
      // Only then does the browser give it back.
      event.preventDefault()
      stop()
      // The canvas stays in the page and only changes its class, since the restored event arrives
      // on this same element.
      setStatus('lost')
    }
    start()
    surface.addEventListener('webglcontextlost', onLost)
    surface.addEventListener('webglcontextrestored', start)
    return () => {
      // The listeners go before `stop`, because disposing of the scene gives up the context on
      // purpose, and that would otherwise be handled as a loss.
      surface.removeEventListener('webglcontextlost', onLost)
      surface.removeEventListener('webglcontextrestored', start)
      stop()
    }
  }, [])

  useEffect(() => {
    // Stored even when there is no scene, so that a restart after a loss shows the present state.
    // The fields are listed one by one because `shown` is a new object at each render and would
    // run the effect every time.
    data.current = { agents, progress, handoff, reducedMotion, theme }
    scene.current?.update(data.current)
  }, [agents, progress, handoff, reducedMotion, theme])

  return (
    <div className="room-frame">
      {status !== 'failed' && (
        <canvas
          ref={canvas}
          role="img"
          aria-label={t('team.dashboard.roomAria', { n: agents.length })}
          className={status === 'lost' ? 'room-lost' : undefined}
          {...handlers}
        />
      )}
      {status === 'drawn' ? (
        <>
          {tip && (
            <span className="room-tip truncate" style={{ left: tip.x, top: tip.y }}>
              {tip.agent.stage
                ? t('team.dashboard.hoverAgent', {
                    name: tip.agent.roleName,
                    task: tip.agent.stage.subject,
                  })
                : tip.agent.roleName}
            </span>
          )}
          <span className="room-hint muted small">{t('team.dashboard.controlsHint')}</span>
          <span className="room-controls">
            <IconButton
              title={t('team.dashboard.zoomOut')}
              onClick={() => scene.current?.zoomBy(ZOOM_OUT)}
            >
              <Minus />
            </IconButton>
            <IconButton
              title={t('team.dashboard.zoomIn')}
              onClick={() => scene.current?.zoomBy(ZOOM_IN)}
            >
              <Plus />
            </IconButton>
            <IconButton
              title={t('team.dashboard.resetView')}
              onClick={() => scene.current?.resetView()}
            >
              <Crosshair />
            </IconButton>
          </span>
        </>
      ) : (
        <div role="status" className="room-notice">
          <strong>{t('team.dashboard.webglUnavailable')}</strong>
          <span className="muted">{t('team.dashboard.webglUnavailableHint')}</span>
        </div>
      )}
    </div>
  )
}
