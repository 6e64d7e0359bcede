/*
 * Turns pointer events on the canvas into picks and a tip. A press is remembered from down to up
 * or cancel; whether it moved far enough in between decides if the release counts as a click.
 * Finding a figure is left to the scene's `pick`, whose owner is then matched with the current
 * agents.
 */
import { type PointerEvent, type RefObject, useRef, useState } from 'react'
import type { RoomAgent } from './model/types'
import type { TeamRoomScene } from './scene/room-scene'

const DRAG_FROM_PX = 4
const TIP_OFFSET_PX = 12

/** Tells a click on a figure from a drag that turns the room, and names the figure under the pointer. */
export function useRoomPointer(
  scene: RefObject<TeamRoomScene | null>,
  agents: RoomAgent[],
  onPick: (agent: RoomAgent) => void,
) {
  // A ref, since a press changes nothing on screen and needs no render.
  const press = useRef<{ x: number; y: number; isDrag: boolean }>(null)
  const [tip, setTip] = useState<{ owner: string; x: number; y: number } | null>(null)
  const closeTip = () => setTip(null)
  // The tip stores only the owner, so its text follows new data, and it vanishes when that agent
  // leaves.
  const hovered = agents.find(({ owner }) => owner === tip?.owner)

  const agentAt = ({ clientX, clientY, currentTarget }: PointerEvent) => {
    const rect = currentTarget.getBoundingClientRect()
    const picked = scene.current?.pick(clientX, clientY, rect)
    const agent = agents.find(({ owner }) => owner === picked)
    // `pick` takes window coordinates, but the tip is placed within the frame and needs them
    // relative to the canvas.
    return { agent, x: clientX - rect.left, y: clientY - rect.top }
  }

  return {
    tip: tip && hovered && { agent: hovered, x: tip.x, y: tip.y },
    handlers: {
      onPointerDown({ clientX, clientY }: PointerEvent) {
        press.current = { x: clientX, y: clientY, isDrag: false }
      },
      onPointerMove(event: PointerEvent) {
        const pressed = press.current
        if (pressed) {
          const movedX = Math.abs(event.clientX - pressed.x)
          const movedY = Math.abs(event.clientY - pressed.y)
          // Once a drag, it stays one, even if the pointer comes back. A shift of 4 pixels is
          // still a click, 5 along either axis is not.
          pressed.isDrag ||= Math.max(movedX, movedY) > DRAG_FROM_PX
          if (pressed.isDrag) {
            closeTip()
            return
          }
        }
        const { agent, x, y } = agentAt(event)
        setTip(agent ? { owner: agent.owner, x: x + TIP_OFFSET_PX, y: y + TIP_OFFSET_PX } : null)
      },
      onPointerUp(event: PointerEvent) {
        const pressed = press.current
        press.current = null
        // Without a remembered press, the button went down elsewhere or the press was cancelled,
        // so the release picks nobody.
        if (!pressed || pressed.isDrag) return
        const { agent } = agentAt(event)
        if (agent) onPick(agent)
      },
      onPointerCancel() {
        press.current = null
      },
      onPointerLeave: closeTip,
      onDoubleClick: () => scene.current?.resetView(),
    },
  }
}
