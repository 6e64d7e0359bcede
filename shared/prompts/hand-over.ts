/** The instruction is translated, but these names stand in it as they are in every language. */
const INSTRUCTION_NAMES = ['team_task_chain', 'ask_user', 'timeoutSeconds', 'member_spawn']
/** One paragraph, an empty line, and the word for "Task" with its colon. */
const INSTRUCTION = /^((?:.+\n){1,20})\n[^\n:：]{1,30}[:：]/

/**
 * The user's task inside the prompt that hands it to a team; any other text comes back as it is.
 * Goes by the prompt's shape: it may be of a language whose catalogue isn't loaded.
 */
export function stripHandOver(text: string): string {
  const [opening, paragraph] = INSTRUCTION.exec(text) ?? []
  if (!opening || !INSTRUCTION_NAMES.every((name) => paragraph?.includes(name))) return text
  return text.slice(opening.length).trim() || text
}
