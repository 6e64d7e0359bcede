/*
 * Checks untyped council payloads and rebuilds them as typed ones. Each parser makes sure it has
 * an object, checks its own fields, and leaves the workspace id and timeout to a shared helper.
 * The first failed check ends the parsing with its message. The result is a new object of named
 * fields, so unknown top-level keys are dropped.
 */
import {
  COUNCIL_AGENT_IDS,
  clampTimeoutSeconds,
  MAX_COUNCIL_TEXT_LENGTH,
} from '../../shared/agent/council'
import type {
  CouncilArbiterPayload,
  CouncilMemberResult,
  CouncilRunPayload,
} from '../../shared/types/council'
import type { CouncilMemberId } from '../../shared/types/settings'
import { isRecord } from '../../shared/values'
import { check, isOptionalString, isString } from '../base/arguments'

/**
 * Typed as unknown so that includes accepts a value that is not yet known to be a string.
 */
const STATUSES: unknown[] = ['contributed', 'errored', 'timed-out']

/**
 * Text of spaces alone counts as empty, but accepted text is passed on untrimmed.
 */
const isFilled = (value: unknown): value is string => isString(value) && value.trim() !== ''

const isMemberId = (value: unknown): value is CouncilMemberId =>
  COUNCIL_AGENT_IDS.some((id) => id === value)

/**
 * A plan or error that is absent counts as length 0 and passes the limit.
 */
const isResult = (value: unknown): value is CouncilMemberResult =>
  isRecord(value) &&
  isMemberId(value.id) &&
  STATUSES.includes(value.status) &&
  [value.plan, value.error].every(
    (text) => isOptionalString(text) && (text?.length ?? 0) <= MAX_COUNCIL_TEXT_LENGTH,
  )

function parseCall({ workspaceId, timeoutSeconds: seconds }: Record<string, unknown>) {
  check(isOptionalString(workspaceId), 'Council workspaceId must be a string')
  // Number('') and Number(null) are both 0, which would read as a real timeout. Blank or
  // non-numeric input becomes NaN instead, while '90' becomes 90.
  const isNumeric = typeof seconds === 'number' || isFilled(seconds)
  return {
    workspaceId,
    timeoutSeconds: clampTimeoutSeconds(isNumeric ? Number(seconds) : Number.NaN),
  }
}

export function parseRunPayload(payload: unknown): CouncilRunPayload {
  check(isRecord(payload), 'Council run payload must be an object')
  const { request, members, consensusMode } = payload
  check(isFilled(request), 'Council run request must be a non-empty string')
  // The length test is needed because every is true for an empty list.
  check(
    Array.isArray(members) && members.length > 0 && members.every(isMemberId),
    'Council run members must be a non-empty list of known agents',
  )
  check(
    consensusMode === 'arbiter' || consensusMode === 'debate',
    'Council run consensusMode must be "arbiter" or "debate"',
  )
  return { ...parseCall(payload), request, members, consensusMode }
}

export function parseArbiterPayload(payload: unknown): CouncilArbiterPayload {
  check(isRecord(payload), 'Council arbiter payload must be an object')
  const { kind, request, results, plan, feedback } = payload
  check(isFilled(request), 'Council arbiter request must be a non-empty string')
  if (kind === 'merge') {
    check(
      Array.isArray(results) &&
        results.length <= COUNCIL_AGENT_IDS.length &&
        results.every(isResult),
      'Council arbiter merge requires a results array',
    )
    return { ...parseCall(payload), kind, request, results }
  }
  // A merge has already returned, so whatever is left must be a revision.
  check(kind === 'revise', 'Council arbiter kind must be "merge" or "revise"')
  check(isFilled(plan), 'Council arbiter revise requires a non-empty plan')
  check(isFilled(feedback), 'Council arbiter revise requires non-empty feedback')
  return { ...parseCall(payload), kind, request, plan, feedback }
}
