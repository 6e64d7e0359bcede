export const SKILL_COMMAND_PREFIX = 'skill:'
const RPC_SKILL_PATH_PREFIX = 'rpc:'

/** A skill's name without what the agent puts before it among its commands. */
export const skillDisplayName = (name: string): string =>
  name.startsWith(SKILL_COMMAND_PREFIX) ? name.slice(SKILL_COMMAND_PREFIX.length) : name

/** Stands for the path of a skill that the agent reports without a file. */
export const rpcSkillPath = (name: string): string => RPC_SKILL_PATH_PREFIX + name

export const isRpcSkillPath = (path: string): boolean => path.startsWith(RPC_SKILL_PATH_PREFIX)
