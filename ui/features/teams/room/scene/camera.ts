/*
 * Sets up a camera that orbits a fixed target at a locked tilt, with reset and zoom steps on top
 * of what the pointer does.
 */
import { MathUtils, PerspectiveCamera, Vector3 } from 'three'
import { OrbitControls } from 'three/examples/jsm/controls/OrbitControls.js'

const CAMERA_POSITION = new Vector3(8.9, 8.2, 9.5)
const CAMERA_TARGET = new Vector3(0, 0.6, 0)
const DISTANCE = { min: 9, max: 26 }

/** It turns around the room and comes closer, but never tilts. */
export function createCamera(canvas: HTMLCanvasElement) {
  const camera = new PerspectiveCamera(40, 1, 0.1, 120)
  const controls = new OrbitControls(camera, canvas)
  controls.enablePan = false
  controls.enableDamping = true
  controls.dampingFactor = 0.08
  controls.rotateSpeed = 0.7
  controls.zoomSpeed = 0.8
  controls.minDistance = DISTANCE.min
  controls.maxDistance = DISTANCE.max
  resetView()
  // The angle is the one worked out by the last update, so resetView has to run first. Equal
  // limits leave no room to tilt.
  controls.minPolarAngle = controls.getPolarAngle()
  controls.maxPolarAngle = controls.getPolarAngle()

  function resetView() {
    // Without damping a step uses up what is left of the last turn.
    controls.enableDamping = false
    controls.update()
    controls.enableDamping = true
    // Copied, so that later turns don't change the constants.
    camera.position.copy(CAMERA_POSITION)
    controls.target.copy(CAMERA_TARGET)
    controls.update()
  }

  return {
    camera,
    controls,
    resetView,
    // A factor above 1 comes closer: from about 15.07, a factor of 2 would give 7.5 and is held at
    // 9.
    zoomBy(factor: number) {
      const offset = camera.position.clone().sub(controls.target)
      offset.setLength(MathUtils.clamp(offset.length() / factor, DISTANCE.min, DISTANCE.max))
      camera.position.copy(controls.target).add(offset)
      controls.update()
    },
  }
}
