import { inTurn } from '../base/in-turn'

/**
 * Every install, update and removal of an agent's packages runs in here, one at a time: side by side
 * in one folder they lose each other's packages without an error.
 */
export const changePackages = inTurn()
