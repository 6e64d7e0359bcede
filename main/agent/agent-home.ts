import { join } from 'node:path'

export const homeDir = () => process.env.HOME ?? process.env.USERPROFILE ?? ''

export const getVellAgentDir = (): string =>
  process.env.VELL_CODING_AGENT_DIR || join(homeDir(), '.vell', 'agent')

export const getQorAgentDir = (): string =>
  process.env.QOR_CODING_AGENT_DIR || join(homeDir(), '.qor', 'agent')
