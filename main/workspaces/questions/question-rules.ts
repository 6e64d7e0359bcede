import { cutText } from '../../../shared/text/cut-text'
import type { AskUserAnswer, AskUserOption, AskUserRequest } from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'
import { isString, isStringArray } from '../../base/arguments'

const MIN_OPTIONS = 2
const MAX_OPTIONS = 6
const MAX_QUESTION = 500
const MAX_LABEL = 60
const MAX_DESCRIPTION = 160
const MAX_OTHER = 2000
const MIN_TIMEOUT_SECONDS = 5
const MAX_TIMEOUT_SECONDS = 600
const DEFAULT_TIMEOUT_SECONDS = 60

const shorten = (text: string, max: number) =>
  text.length <= max ? text : `${cutText(text, max - 1)}…`

const trimmed = (value: unknown) => (isString(value) ? value.trim() : '')

const sameLabel = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

/** What the agent gets back. */
const wholeLabel = ({ label, wholeLabel = label }: AskUserOption) => wholeLabel

/** Labels that begin alike are told apart by a number at their end. */
function shortLabel(whole: string, taken: AskUserOption[]): string {
  const isFree = (label: string) => !taken.some((option) => sameLabel(option.label, label))
  let label = shorten(whole, MAX_LABEL)
  for (let number = 2; !isFree(label); number++) {
    label = `${shorten(whole, MAX_LABEL - 2)} ${number}`
  }
  return label
}

function normalizeOptions(values: unknown[]): AskUserOption[] {
  const options: AskUserOption[] = []
  for (const value of values) {
    const whole = isRecord(value) ? trimmed(value.label) : ''
    if (!whole || options.some((option) => sameLabel(wholeLabel(option), whole))) continue
    const label = shortLabel(whole, options)
    const description = shorten(trimmed((value as AskUserOption).description), MAX_DESCRIPTION)
    options.push({
      label,
      ...(label !== whole && { wholeLabel: whole }),
      ...(description && { description }),
    })
    if (options.length === MAX_OPTIONS) break
  }
  return options
}

function timeoutFor(value: unknown, recommended: string | undefined): number | undefined {
  if (Number.isFinite(value)) {
    const seconds = Math.floor(value as number)
    return Math.min(MAX_TIMEOUT_SECONDS, Math.max(MIN_TIMEOUT_SECONDS, seconds))
  }
  return recommended === undefined ? undefined : DEFAULT_TIMEOUT_SECONDS
}

/** The question in a file, within our limits; null when it can't be put to the user. */
export function parseAskUserRequest(text: string): AskUserRequest | null {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return null
  }
  if (!isRecord(value) || !isString(value.id) || !value.id) return null
  const question = shorten(trimmed(value.question), MAX_QUESTION)
  if (!question || !Array.isArray(value.options)) return null
  const options = normalizeOptions(value.options)
  if (options.length < MIN_OPTIONS) return null

  const wanted = trimmed(value.recommended)
  const recommended = options.find((option) => sameLabel(wholeLabel(option), wanted))?.label
  if (wanted && recommended === undefined) return null
  const timeoutSeconds = timeoutFor(value.timeoutSeconds, recommended)
  return {
    id: value.id,
    question,
    options,
    multiSelect: value.multiSelect === true,
    ...(recommended !== undefined && { recommended }),
    ...(timeoutSeconds !== undefined && { timeoutSeconds }),
    sessionFile: isString(value.sessionFile) && value.sessionFile ? value.sessionFile : null,
    createdAt: isString(value.createdAt) ? value.createdAt : new Date().toISOString(),
  }
}

/** The answer as the agent gets it; throws when it answers nothing. */
export function validateAskUserAnswer(
  { options, multiSelect }: AskUserRequest,
  selected: unknown,
  other: unknown,
): AskUserAnswer {
  const chosen = selected ?? []
  const labels = options.map(({ label }) => label)
  if (!isStringArray(chosen) || !chosen.every((label) => labels.includes(label))) {
    throw new Error('invalid-selection')
  }
  const inOrder = options.filter(({ label }) => chosen.includes(label)).map(wholeLabel)
  const text = cutText(trimmed(other), MAX_OTHER)
  if (inOrder.length === 0 && !text) throw new Error('empty-answer')
  return { selected: multiSelect ? inOrder : inOrder.slice(0, 1), other: text || null }
}
