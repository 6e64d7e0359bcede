/**
 * What an agent hands to the extensions it is started with (`-e FILE`). An extension is one file
 * whose default export is called once with an `AgentApi`; an agent that can't load it doesn't start.
 */
export type Extension = (agent: AgentApi) => void

export interface AgentApi {
  registerTool(tool: AgentTool): void
  /** Runs before every tool call; a text it answers refuses the call and tells the agent why. */
  beforeTool(check: (call: ToolRequest, context: AgentContext) => Promise<string | undefined>): void
  /** Adds to what the agent is told with every prompt. */
  instruct(text: (context: AgentContext) => string | undefined): void
  /** Work beside the conversation, from the start to the end of an agent that is spoken to. */
  background(work: (session: AgentSession) => Promise<void>): void
}

export interface AgentSession {
  /** Aborted when the agent ends; it waits for the work to end too. */
  signal: AbortSignal
  /** Waits for its turn and answers what the agent says; fails when the agent does. */
  prompt(text: string): Promise<string>
}

export interface ToolRequest {
  name: string
  input: Record<string, unknown>
}

interface AgentTool {
  name: string
  description: string
  /** JSON schema of the input. */
  parameters: object
  /** The text for the agent; a thrown error tells it that the tool failed. */
  run(input: Record<string, unknown>, context: AgentContext): Promise<string>
}

export interface AgentContext {
  cwd: string
  sessionId: string
  sessionFile: string | null
  /** Aborted when the user stops the agent. */
  signal: AbortSignal
  /** Null when nobody is there to answer. */
  ui: AgentUi | null
}

export interface AgentUi {
  /** False also when the question was dismissed. */
  confirm(title: string, message: string): Promise<boolean>
  select(title: string, options: string[]): Promise<string | undefined>
  input(title: string, placeholder?: string): Promise<string | undefined>
  editor(title: string, prefill?: string): Promise<string | undefined>
  notify(message: string, kind?: 'info' | 'warning' | 'error'): void
  setStatus(key: string, text?: string): void
}
