/*
 * Builds the person for an agent and keeps it up to date. createAgent puts the body together once,
 * then calls refreshPerson, which alone sets what can change: ring colour, name plate and stage
 * badge. Body parts use geometries and materials from the stock, and label textures belong to
 * Labels. A figure owns just its ring and sprite materials, and those are what removeFigure
 * disposes of.
 */
import {
  DoubleSide,
  Group,
  Mesh,
  MeshBasicMaterial,
  type MeshStandardMaterial,
  type Sprite,
} from 'three'
import type { RoomAgent, RoomAgentState, RoomStage } from '../model/types'
import { type RoomTheme, STATE_COLORS } from '../room-theme'
import { buildHair } from './hair'
import { type Labels, labelSprite, showLabel } from './labels'
import { type Stock, withShadows } from './parts'

/**
 * Applies to the whole group, labels included, so the sizes below are before scaling: a seated
 * head at 1.0 ends up at 1.12.
 */
const SCALE = 1.12
const NAMEPLATE_HEIGHT = 0.36
const BADGE_HEIGHT = 0.32

/** What a figure shows of its theme. */
export interface Look {
  theme: RoomTheme
  labels: Labels
}

export interface Figure {
  group: Group
  /**
   * The arms are children of the torso and move with it; the head is its sibling and has to be
   * moved separately.
   */
  torso: Group
  head: Group
  armLeft: Group
  armRight: Group
  haloMaterial: MeshBasicMaterial
  label: Sprite
  /**
   * Id and status are kept to tell whether the badge still shows the right stage.
   */
  badge: { sprite: Sprite; id: string; status: RoomStage['status'] } | null
  hipHeight: number
  seated: boolean
}

/**
 * Goes by way of the token: 'working' gives 'success', which gives theme.success.
 */
const statusColor = (state: RoomAgentState, theme: RoomTheme) => theme[STATE_COLORS[state]]

/** Stands on the floor at its seat, its front to the south until it turns. */
export function createAgent(agent: RoomAgent, look: Look, parts: Stock): Figure {
  const { materials, geometries } = parts
  const { seat, avatar } = agent
  const seated = seat.kind !== 'standing'
  const hipHeight = seated ? 0.46 : 0.44
  const skin = materials.solid(avatar.skin, { roughness: 0.7 })
  const shirt = materials.solid(avatar.shirt, { roughness: 0.8 })

  const chest = withShadows(new Mesh(geometries.box(0.36, 0.5, 0.24), shirt), false)
  chest.position.y = 0.25
  const collar = new Mesh(
    geometries.box(0.252, 0.05, 0.216),
    materials.solid('#f2efe8', { roughness: 0.8 }),
  )
  // The collar spans 0.465 to 0.515, so 0.015 of it shows above the chest, which ends at 0.5.
  collar.position.y = 0.49
  const armLeft = armGroup(parts, shirt, skin)
  armLeft.position.set(0.2, 0.44, 0)
  const armRight = armGroup(parts, shirt, skin)
  armRight.position.set(-0.2, 0.44, 0)
  const torso = new Group().add(chest, collar, armLeft, armRight)
  torso.position.y = hipHeight

  const skull = withShadows(new Mesh(geometries.sphere(0.17, 16), skin), false)
  const head = new Group().add(skull, ...buildHair(avatar, parts))
  head.position.y = hipHeight + 0.54

  // One for each figure, since its colour follows that agent's state; a shared one would recolour
  // the others' rings.
  const haloMaterial = new MeshBasicMaterial({
    transparent: true,
    opacity: 0.85,
    side: DoubleSide,
    depthWrite: false,
    toneMapped: false,
  })
  const halo = new Mesh(geometries.ring(0.3, 0.42), haloMaterial)
  // A ring is made upright. It is laid flat and lifted a little, so that it doesn't flicker
  // against the floor.
  halo.rotation.x = -Math.PI / 2
  halo.position.y = 0.02

  const label = labelSprite(nameplateOf(agent, look), NAMEPLATE_HEIGHT)
  label.position.y = hipHeight + 1.09

  const group = new Group().add(...legs(hipHeight, seated, parts), torso, head, halo, label)
  group.position.set(seat.spot.u, 0, seat.spot.v)
  // Only a seated figure with negative facing starts out turned to the north.
  group.rotation.y = seated && seat.facing < 0 ? Math.PI : 0
  group.scale.setScalar(SCALE)
  group.userData.owner = agent.owner

  const figure: Figure = {
    group,
    torso,
    head,
    armLeft,
    armRight,
    haloMaterial,
    label,
    badge: null,
    hipHeight,
    seated,
  }
  // Needs the figure with badge still null: the ring has no state colour and the stage no badge
  // before this call.
  refreshPerson(figure, agent, look)
  return figure
}

/** Brings ring, name and stage up to date; the person stays as it is. */
export function refreshPerson(figure: Figure, agent: RoomAgent, look: Look): void {
  figure.haloMaterial.color.set(statusColor(agent.state, look.theme))
  showLabel(figure.label, nameplateOf(agent, look), NAMEPLATE_HEIGHT)
  applyStageBadge(figure, agent.stage, look)
}

const nameplateOf = ({ roleName, state }: RoomAgent, { labels, theme }: Look) =>
  labels.nameplate(roleName, statusColor(state, theme))

function applyStageBadge(figure: Figure, stage: RoomStage | null, { labels }: Look): void {
  const { badge } = figure
  // Without badge and without stage both sides are undefined, so this returns here too.
  if (badge?.id === stage?.id && badge?.status === stage?.status) return
  if (badge) {
    badge.sprite.removeFromParent()
    // Only the material goes. The texture comes from Labels and may be on other sprites.
    badge.sprite.material.dispose()
  }
  figure.badge = null
  if (!stage) return
  const sprite = labelSprite(labels.badge(stage.id, stage.status), BADGE_HEIGHT)
  // Above the name plate as the camera sees it, and in front of the neighbours' plates.
  sprite.position.copy(figure.label.position)
  // Moves the anchor below the sprite: -0.18 / 0.32 = -0.5625 badge heights, which puts the
  // badge's lower edge 0.18 above the plate's middle, at its upper edge. As this is in the
  // sprite's own plane, it holds from any angle.
  sprite.center.y = -NAMEPLATE_HEIGHT / 2 / BADGE_HEIGHT
  sprite.renderOrder = figure.label.renderOrder + 1
  figure.group.add(sprite)
  figure.badge = { sprite, id: stage.id, status: stage.status }
}

export function removeFigure({ group, haloMaterial, label, badge }: Figure): void {
  group.removeFromParent()
  for (const material of [haloMaterial, label.material, badge?.sprite.material]) material?.dispose()
}

/**
 * Each leg is a hip group with a knee group inside, both with their origin at the joint, so
 * turning a group bends the leg there.
 */
function legs(hipHeight: number, seated: boolean, { materials, geometries }: Stock) {
  const trousers = materials.solid('#2f353f', { roughness: 0.9 })
  const shoes = materials.solid('#1b1f26', { roughness: 0.7 })
  const bend = seated ? Math.PI / 2 : 0
  return [-0.09, 0.09].map((x) => {
    const thigh = withShadows(new Mesh(geometries.capsule(0.065, 0.2), trousers), false)
    // Half of the 0.265 from hip to knee, so the thigh hangs from the joint.
    thigh.position.y = -0.1325
    const shin = withShadows(new Mesh(geometries.capsule(0.06, 0.2), trousers), false)
    shin.position.y = -0.1325
    const foot = withShadows(new Mesh(geometries.box(0.11, 0.06, 0.2), shoes), false)
    foot.position.set(0, -0.33, 0.04)
    const knee = new Group().add(shin, foot)
    knee.position.y = -0.265
    knee.rotation.x = bend
    const hip = new Group().add(thigh, knee)
    hip.position.set(x, hipHeight, 0)
    // Turns the thigh forward; the knee's opposite turn cancels it, so that the shin points down
    // again.
    hip.rotation.x = -bend
    return hip
  })
}

/**
 * Both parts hang below the group's origin, which is the shoulder, so turning the group swings the
 * whole arm.
 */
function armGroup(
  { geometries }: Stock,
  shirt: MeshStandardMaterial,
  skin: MeshStandardMaterial,
): Group {
  const sleeve = withShadows(new Mesh(geometries.capsule(0.055, 0.165), shirt), false)
  sleeve.position.y = -0.09
  const forearm = withShadows(new Mesh(geometries.capsule(0.04675, 0.105), skin), false)
  forearm.position.y = -0.234
  return new Group().add(sleeve, forearm)
}
