import type { Respond } from './agent'
import { ABOUT } from './slash-commands'

export const reply: Respond = async (run) => {
  await run.say(ABOUT)
}
