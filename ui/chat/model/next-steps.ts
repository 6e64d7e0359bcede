import { cutText } from '../../../shared/text/cut-text'
import { isRecord } from '../../../shared/values'
import type { ChatMessage, ChatToolCall } from '../../model/messages/types'
import { derived } from './derived'
import { parseJson, shorten } from './tool-vocabulary'

/** A prompt that the agent suggests for the next turn. */
export interface NextStep {
  label: string
  prompt: string
}

const NEXT_STEPS_TOOL_NAME = 'suggest_next_steps'
/** Qorvell reports them by writing to a device path. */
const QOR_DEVICE_WRITE_TOOL = 'write'
const NEXT_STEPS_DEVICE_PATH = 'xd://suggest_next_steps'
const MAX_NEXT_STEPS = 3
const MAX_NEXT_STEP_LABEL_LENGTH = 60
const MAX_NEXT_STEP_PROMPT_LENGTH = 2000

const STREAMED_PATH = /"path"\s*:\s*"([^"]*)/
const STREAMED_STEPS = /"content"\s*:\s*"\{\s*\\"steps\\"/

type NamedCall = Pick<ChatToolCall, 'name' | 'arguments'>

/** The steps of a call that suggests some (possibly none that is whole); undefined for any other. */
function parseNextStepsToolCall(toolName: string, argumentsText: string): NextStep[] | undefined {
  if (toolName === NEXT_STEPS_TOOL_NAME) return normalizeNextSteps(parseJson(argumentsText))
  // Spares the parsing of every file that was written.
  if (toolName !== QOR_DEVICE_WRITE_TOOL || !argumentsText.includes(NEXT_STEPS_TOOL_NAME)) return
  const args = parseJson(argumentsText)
  if (!isRecord(args) || args.path !== NEXT_STEPS_DEVICE_PATH) return
  return typeof args.content === 'string' ? normalizeNextSteps(parseJson(args.content)) : []
}

function normalizeNextSteps(input: unknown): NextStep[] {
  if (!isRecord(input) || !Array.isArray(input.steps)) return []
  const steps: NextStep[] = []
  for (const value of input.steps) {
    if (steps.length === MAX_NEXT_STEPS) break
    const step = normalizeStep(value)
    if (step && !steps.some(({ prompt }) => prompt === step.prompt)) steps.push(step)
  }
  return steps
}

function normalizeStep(value: unknown): NextStep | undefined {
  if (!isRecord(value) || typeof value.label !== 'string' || typeof value.prompt !== 'string') {
    return undefined
  }
  const label = value.label.trim()
  const prompt = value.prompt.trim()
  if (!label || !prompt) return undefined
  return {
    label: shorten(label, MAX_NEXT_STEP_LABEL_LENGTH),
    prompt: cutText(prompt, MAX_NEXT_STEP_PROMPT_LENGTH),
  }
}

function isNextStepsCall(call: NamedCall): boolean {
  return parseNextStepsToolCall(call.name, call.arguments) !== undefined
}

/** For a call whose arguments still arrive: it is one, or may turn out to be. */
export function mayBeNextStepsCall(call: NamedCall): boolean {
  if (isNextStepsCall(call)) return true
  if (call.name !== QOR_DEVICE_WRITE_TOOL) return false
  const path = STREAMED_PATH.exec(call.arguments)?.[1]
  if (path === undefined) return STREAMED_STEPS.test(call.arguments)
  return path !== '' && NEXT_STEPS_DEVICE_PATH.startsWith(path)
}

export function withoutNextStepsCalls(messages: ChatMessage[]): ChatMessage[] {
  const hidden = new Set<string>()
  const visible: ChatMessage[] = []
  for (const message of messages) {
    if (message.role === 'toolResult' && message.toolCallId && hidden.has(message.toolCallId)) {
      continue
    }
    const calls = message.role === 'assistant' ? (message.toolCalls ?? []) : []
    const suggestions = calls.filter(isNextStepsCall)
    if (suggestions.length === 0) {
      visible.push(message)
      continue
    }
    for (const { id } of suggestions) hidden.add(id)
    const toolCalls = calls.filter((call) => !suggestions.includes(call))
    if (toolCalls.length > 0 || message.content.trim() !== '' || message.thinking) {
      const rest = toolCalls.length > 0 ? toolCalls : undefined
      visible.push(
        derived(withoutNextStepsCalls, message, [], () => ({ ...message, toolCalls: rest })),
      )
    }
  }
  return hidden.size > 0 ? visible : messages
}

/** What was last suggested since the user's last message. */
export function latestNextSteps(messages: ChatMessage[]): NextStep[] {
  const failed = new Set<string | undefined>()
  for (const message of messages.toReversed()) {
    if (message.role === 'user') break
    if (message.role === 'toolResult' && message.isError) failed.add(message.toolCallId)
    if (message.role !== 'assistant') continue
    for (const call of message.toolCalls?.toReversed() ?? []) {
      const steps = failed.has(call.id)
        ? undefined
        : parseNextStepsToolCall(call.name, call.arguments)
      if (steps?.length) return steps
    }
  }
  return []
}
