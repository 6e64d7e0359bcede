/*
 * Puts one request to several council members in parallel, can give those with a plan a second
 * turn on the others' plans, and separately has an arbiter merge results or revise a plan. Both
 * entry points check the folder, build a prompt and hand it to the spawnConsultant they are given.
 * Nothing is kept between calls, so the caller carries the results from the members to the
 * arbiter.
 */
import { t } from '../../shared/i18n'
import type {
  CouncilArbiterInput,
  CouncilMemberResult,
  CouncilRunPayload,
} from '../../shared/types/council'
import type { CouncilMemberId } from '../../shared/types/settings'
import { check } from '../base/arguments'
import { isFolder } from '../base/exists'
import {
  buildArbiterRevisionPrompt,
  buildConsensusPrompt,
  buildConsultantPrompt,
  buildDebatePrompt,
} from './prompts'
import type { ConsultantOutcome, SpawnConsultant } from './spawn-consultant'

const MIN_DEBATE_PARTICIPANTS = 2

function toResult(id: CouncilMemberId, outcome: ConsultantOutcome): CouncilMemberResult {
  // Tested before the rest, since a time-out is not ok either and would end up as an error without
  // a message. The part of a plan that came in time is dropped here.
  if (outcome.timedOut) return { id, status: 'timed-out' }
  if (outcome.ok) return { id, status: 'contributed', plan: outcome.output.trim() }
  return { id, status: 'errored', error: outcome.error ?? t('errors.council.unknownError') }
}

/** A program that is started without its folder would say that it is missing itself. */
const checkFolder = async (path: string) =>
  check(await isFolder(path), t('errors.workspace.folderMissing', { path }))

/** Asks all members at once; in a debate, those who have a plan once more, with the others' plans. */
export async function runConsultants(
  { request, members, cwd, timeoutSeconds, consensusMode }: CouncilRunPayload & { cwd: string },
  deps: {
    spawnConsultant: SpawnConsultant
    onProgress?: (id: CouncilMemberId, chunk: string) => void
  },
): Promise<CouncilMemberResult[]> {
  const ask = async (id: CouncilMemberId, prompt: string) => {
    const onChunk = (chunk: string) => deps.onProgress?.(id, chunk)
    return toResult(id, await deps.spawnConsultant(id, prompt, cwd, timeoutSeconds * 1000, onChunk))
  }
  await checkFolder(cwd)
  // Promise.all keeps the order of the members, whoever finishes first.
  const first = await Promise.all(members.map((id) => ask(id, buildConsultantPrompt(request))))
  const contributors = first.filter(({ status }) => status === 'contributed')
  // With three members of whom one has a plan, 1 < 2 ends it here: there is no other plan to argue
  // with.
  if (consensusMode !== 'debate' || contributors.length < MIN_DEBATE_PARTICIPANTS) return first
  // The folder may have gone while the first round ran.
  await checkFolder(cwd)
  // The second result replaces the first, whatever its status; a member without a plan keeps its
  // first result. The lookup by identity works because filter passes on the same objects.
  return Promise.all(
    first.map((result) =>
      contributors.includes(result)
        ? ask(result.id, buildDebatePrompt(request, result.id, contributors))
        : result,
    ),
  )
}

export async function runArbiter(
  input: CouncilArbiterInput,
  cwd: string,
  timeoutSeconds: number,
  deps: { spawnConsultant: SpawnConsultant; onProgress?: (chunk: string) => void },
): Promise<ConsultantOutcome> {
  await checkFolder(cwd)
  const prompt =
    input.kind === 'merge'
      ? buildConsensusPrompt(input.request, input.results)
      : buildArbiterRevisionPrompt(input.request, input.plan, input.feedback)
  const onChunk = (chunk: string) => deps.onProgress?.(chunk)
  return deps.spawnConsultant('vell', prompt, cwd, timeoutSeconds * 1000, onChunk)
}
