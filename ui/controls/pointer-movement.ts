import type { MouseEvent } from 'react'

/** A list that scrolls under a resting pointer must not take the highlight from the keys. */
export const isPointerMovement = ({ movementX, movementY }: MouseEvent): boolean =>
  movementX !== 0 || movementY !== 0
