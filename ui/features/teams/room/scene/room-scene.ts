/*
 * Draws the team room on a canvas and keeps it in step with the data handed to it. Setting up runs
 * `furnish`, `seatAgents`, `handOn` and `redraw` in that order; `update` repeats them, but
 * furnishes again only for another theme. Each `frame` first steps camera and walls, stops there
 * if no picture is due, and otherwise poses the figures, applies a waiting size and renders. The
 * inner functions share `data`, `room`, `look` and `flight`. Two flags say what is stale:
 * `needsDrawing` for the picture, and `needsUpdate` of the shadow map, which isn't redrawn by
 * itself.
 */
import {
  ACESFilmicToneMapping,
  MeshBasicMaterial,
  type Object3D,
  PCFShadowMap,
  Raycaster,
  Scene,
  Vector2,
  WebGLRenderer,
} from 'three'
import { TEAM_ROOM } from '../model/floor-plan'
import type { RoomAgent, RoomHandoff, RoomProgress } from '../model/types'
import type { RoomTheme } from '../room-theme'
import { createCamera } from './camera'
import { createAgent, type Figure, type Look, refreshPerson, removeFigure } from './figure'
import { type Flight, startFlight } from './flight'
import { createLabels } from './labels'
import { createLights } from './lights'
import { roomPalette } from './palette'
import { applyPose } from './pose'
import { type BuiltRoom, buildRoom } from './room-shell'
import { createGeometries, createMaterials } from './shared-parts'
import { fadeWalls } from './walls'

export interface RoomSceneData {
  agents: RoomAgent[]
  progress: RoomProgress
  handoff: RoomHandoff | null
  reducedMotion: boolean
  theme: RoomTheme
}

export type TeamRoomScene = ReturnType<typeof createTeamRoomScene>

const MAX_PIXEL_RATIO = 2
const STEPS_A_SECOND = 60
/** A long pause is not made up for. */
const MAX_STEPS = 60

/** Throws where there is no WebGL. */
export function createTeamRoomScene(canvas: HTMLCanvasElement, initial: RoomSceneData) {
  const renderer = new WebGLRenderer({
    canvas,
    antialias: true,
    alpha: true,
    powerPreference: 'high-performance',
  })
  renderer.setClearColor(0x000000, 0)
  renderer.toneMapping = ACESFilmicToneMapping
  renderer.toneMappingExposure = 1.05
  renderer.shadowMap.enabled = true
  renderer.shadowMap.type = PCFShadowMap
  // They are half the work of a frame, and rarely another.
  renderer.shadowMap.autoUpdate = false

  const scene = new Scene().add(...createLights())
  const { camera, controls, resetView, zoomBy } = createCamera(canvas)
  const materials = createMaterials()
  const geometries = createGeometries()
  const flightMaterial = materials.glow(TEAM_ROOM.accentSoft)
  // Not from the shared stock, because its colour changes with every drawn frame and would change
  // whatever else used it. It outlives a change of theme and is released only in `dispose`.
  const lamp = new MeshBasicMaterial()
  const figures = new Map<string, Figure>()

  let data = initial
  let room: BuiltRoom
  let look: Look
  let flight: Flight | null = null
  let size: { width: number; height: number } | null = null
  let needsDrawing = true
  let lastSeconds = 0

  // Reads the theme from `data` and sets `room` and `look`, so it has to run before agents are
  // seated or a frame is stepped.
  function furnish() {
    const { theme } = data
    room = buildRoom({ palette: roomPalette(theme), materials, geometries })
    room.andonBulb.material = lamp
    scene.add(room.group)
    look = { theme, labels: createLabels(theme) }
  }

  // Takes out all that depends on the theme. The stock of materials and geometries stays, since
  // the next room can use it again. `room` and `look` are stale afterwards until `furnish`
  // replaces them.
  function clear() {
    for (const figure of figures.values()) removeFigure(figure)
    figures.clear()
    flight?.remove()
    flight = null
    room.group.removeFromParent()
    room.dispose()
    look.labels.dispose()
  }

  function seatAgents() {
    const { agents } = data
    for (const agent of agents) {
      // Figures are kept by owner, so someone who stays is refreshed in place and only newcomers
      // are built.
      const figure = figures.get(agent.owner)
      if (figure) {
        refreshPerson(figure, agent, look)
        continue
      }
      const created = createAgent(agent, look, { materials, geometries })
      figures.set(agent.owner, created)
      scene.add(created.group)
    }
    // A Map allows deleting the current entry while it is walked, so leavers can go in the same
    // loop.
    for (const [owner, figure] of figures) {
      if (agents.some((agent) => agent.owner === owner)) continue
      removeFigure(figure)
      figures.delete(owner)
    }
  }

  function handOn() {
    const { handoff, reducedMotion } = data
    // An update that arrives while the same task is still in the air leaves its flight alone.
    // Without a handoff, a flight under way may finish too. Another task replaces the flight, or
    // just ends it under reduced motion.
    if (!handoff || handoff.taskId === flight?.taskId) return
    flight?.remove()
    flight = reducedMotion ? null : startFlight(scene, handoff, flightMaterial, geometries)
  }

  function redraw() {
    needsDrawing = true
    renderer.shadowMap.needsUpdate = true
  }

  function update(next: RoomSceneData) {
    // Themes are compared by identity, so a new object with equal colours also rebuilds the room.
    // The comparison has to come before `data` is replaced, and `furnish` after it.
    const isDressedAnew = next.theme !== data.theme
    data = next
    if (isDressedAnew) {
      clear()
      furnish()
    }
    seatAgents()
    handOn()
    redraw()
  }

  /** Camera and walls move by fixed steps; a slow frame makes up for those that it missed. */
  function step(seconds: number) {
    // A gap of 50 ms gives 3 steps. At least one is taken even when the gap rounds to 0, and after
    // five seconds it is 60 steps, not 300.
    const missed = Math.round((seconds - lastSeconds) * STEPS_A_SECOND)
    lastSeconds = seconds
    for (let left = Math.min(Math.max(missed, 1), MAX_STEPS); left > 0; left--) {
      controls.update()
      const azimuth = Math.atan2(camera.position.x, camera.position.z)
      const { isFading, changedShadows } = fadeWalls(room.walls, azimuth)
      // Walls that are still fading ask for a picture themselves, so a fade runs to its end even
      // when nothing else moves.
      needsDrawing ||= isFading
      if (changedShadows) renderer.shadowMap.needsUpdate = true
    }
  }

  function animate(seconds: number) {
    const { agents, progress, reducedMotion, theme } = data
    for (const [index, { owner, state, stage }] of agents.entries()) {
      // The figure is there because `data` is only replaced in `update`, which seats the new
      // agents before it returns.
      applyPose(figures.get(owner)!, {
        state,
        time: seconds,
        phase: 1.7 * index,
        reducedMotion,
        carrying: flight !== null && flight.taskId === stage?.id,
      })
    }
    // While work runs, the lamp swings between 0.2 and 1 times its colour; otherwise, or with
    // reduced motion, it stays at 0.35. The colour is set afresh before it is scaled, so the
    // dimming doesn't build up.
    const pulse = progress.running && !reducedMotion ? 0.6 + 0.4 * Math.sin(4 * seconds) : 0.35
    lamp.color.set(progress.running ? theme.success : theme.dim).multiplyScalar(pulse)
    if (!flight) return
    // Its shadow goes with it, and once more without it.
    redraw()
    if (flight.advance()) return
    flight.remove()
    flight = null
  }

  function applySize() {
    // A size waits here until a picture is drawn and is applied once. Passing false leaves the CSS
    // size of the canvas alone, so only its pixels change.
    if (!size) return
    renderer.setPixelRatio(Math.min(window.devicePixelRatio || 1, MAX_PIXEL_RATIO))
    renderer.setSize(size.width, size.height, false)
    camera.aspect = size.width / size.height
    camera.updateProjectionMatrix()
    size = null
  }

  furnish()
  seatAgents()
  handOn()
  redraw()
  // Turning or zooming brings no new data, so the controls have to ask for a picture themselves.
  controls.addEventListener('change', () => {
    needsDrawing = true
  })

  return {
    update,
    zoomBy,
    resetView,
    /** Advances everything that moves. False when there was nothing new to draw. */
    frame(seconds: number): boolean {
      step(seconds)
      // Frames are skipped only with reduced motion or in an empty room; otherwise the figures
      // move with time and each frame is drawn.
      if (!needsDrawing && (data.reducedMotion || data.agents.length === 0)) return false
      // Cleared before `animate`, because a flight sets it again there to ask for the next frame.
      needsDrawing = false
      animate(seconds)
      // A new size empties the canvas, so it is drawn at once.
      applySize()
      renderer.render(scene, camera)
      return true
    },
    resize(width: number, height: number) {
      // A canvas without an area has no usable aspect ratio, so the last good size stays in force.
      if (width <= 0 || height <= 0) return
      size = { width, height }
      needsDrawing = true
    },
    /** The owner of the figure at a point of the window. */
    pick(x: number, y: number, rect: DOMRect): string | null {
      // Turns window pixels into the range from -1 to 1 that the raycaster expects, with y
      // pointing up. In a rect of 800 by 600, a point 200 from the left and 150 from the top
      // becomes (-0.5, 0.5).
      const point = new Vector2(
        ((x - rect.left) / rect.width) * 2 - 1,
        1 - ((y - rect.top) / rect.height) * 2,
      )
      // The controls may have moved the camera since the last render, and the ray starts from its
      // world matrix.
      camera.updateMatrixWorld()
      const ray = new Raycaster()
      ray.setFromCamera(point, camera)
      const groups = [...figures.values()].map(({ group }) => group)
      // Hits come nearest first, so the first one decides. Only figures are tested: furniture and
      // walls in front of them don't block a pick.
      return ray.intersectObjects(groups).map(({ object }) => ownerOf(object))[0] ?? null
    },
    dispose() {
      clear()
      lamp.dispose()
      controls.dispose()
      geometries.dispose()
      materials.dispose()
      renderer.dispose()
      // Else the browser keeps it until it collects garbage, and lets only sixteen live.
      if (!renderer.getContext().isContextLost()) renderer.forceContextLoss()
    },
  }
}

/**
 * A hit is some small part of a figure, so this climbs through the parents to the first one that
 * carries an owner, and gives null if it passes the root without finding any.
 */
function ownerOf(part: Object3D | null): string | null {
  return part && ((part.userData.owner as string | undefined) ?? ownerOf(part.parent))
}
