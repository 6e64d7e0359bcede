/*
 * Carries out the workflow commands of an agent. Starting and resuming both lead to one method
 * that registers the run, saves it and launches the work without waiting for it. The work takes
 * the phases in order, skips steps already done and ends, like a stop or a failure, in a common
 * halt, which aborts what is left, forgets the run and saves the outcome. The run object is shared
 * by all of this and changed in place.
 */
import { randomUUID } from 'node:crypto'
import { messageOf } from '../../../shared/values'
import { canAbortRun, canResumeRun } from '../../../shared/workflows/run-rules'
import type { Agent } from '../agent'
import { Session } from '../session'
import { projectSessionFolder } from '../session-folder'
import { keepsStepSessions, loadRun, type RunRecord, type StepRecord, saveRun } from './run-file'
import { runStep, tokenUsage } from './step'
import { lookAt, PHASE_AFTER_PAUSE, PHASES, type Project, SCRIPT, STEPS } from './tour'

/** With the usual model a step takes two to four seconds. */
const PACES_A_REST = 55

/** The command "/workflows". A run goes on beside the conversation, and tells of itself by its file. */
export class Workflows {
  /** Read once: a change counts from the agent's next start. */
  private readonly keepsSessions = keepsStepSessions()
  /**
   * A run is in here from proceed until halt; any other is known by its file alone.
   */
  private readonly underWay = new Map<string, { run: RunRecord; stopper: AbortController }>()

  constructor(private readonly agent: Agent) {}

  obey([action, name = '']: string[]): void {
    if (action === 'run' && name === 'tour') this.start()
    else if (action === 'stop') this.stop(name)
    else if (action === 'resume') this.resume(name)
    else
      throw new Error(
        'Write "/workflows run tour", "/workflows stop ID" or "/workflows resume ID".',
      )
  }

  /** What is under way can be resumed by a later agent of the session. */
  close(): void {
    // Halting deletes the entry from the map being looped over, which a Map allows without
    // skipping the rest.
    for (const { run } of this.underWay.values()) {
      this.halt(run, { status: 'paused', pauseReason: 'The agent was stopped' })
    }
  }

  private start(): void {
    const { session, model } = this.agent
    const now = new Date().toISOString()
    // The id is the step's place in the list plus one, and the step is looked up by it later.
    // Reordering the steps would make saved runs resume with the wrong ones.
    const run: RunRecord = {
      runId: `tour-${randomUUID().slice(0, 8)}`,
      workflowName: 'tour',
      sessionId: session.header.id,
      status: 'pending',
      phases: PHASES,
      script: SCRIPT,
      logs: [],
      agents: STEPS.map(({ label, phase, prompt }, index) => ({
        id: index + 1,
        label,
        phase,
        prompt,
        status: 'queued',
        model: `${model.provider}/${model.id}`,
        history: [],
      })),
      startedAt: now,
      updatedAt: now,
    }
    this.proceed(run)
    this.agent.send({ type: 'command_output', text: `Started the workflow run ${run.runId}.` })
  }

  private stop(runId: string): void {
    const run = this.find(runId)
    if (!canAbortRun(run.status)) throw new Error(`${runId} is ${run.status}`)
    this.halt(run, { status: 'aborted', pauseReason: undefined, resetHint: undefined })
  }

  private resume(runId: string): void {
    const run = this.find(runId)
    if (!canResumeRun(run.status)) throw new Error(`${runId} is ${run.status}`)
    this.proceed(run)
  }

  private find(runId: string): RunRecord {
    // The live object comes first: with a copy from the file, a stop would change the copy while
    // the work went on with the original.
    const run = this.underWay.get(runId)?.run ?? loadRun(this.agent.cwd, runId)
    if (!run) throw new Error(`There is no run ${runId}`)
    return run
  }

  /**
   * Serves new and resumed runs alike, hence the clearing of what an earlier pause left behind.
   * Each call makes a new controller, as an aborted one can't be used again.
   */
  private proceed(run: RunRecord): void {
    const stopper = new AbortController()
    this.underWay.set(run.runId, { run, stopper })
    Object.assign(run, { status: 'running', pauseReason: undefined, resetHint: undefined })
    this.save(run, 'The run is running')
    this.work(run, stopper.signal).catch((error) => {
      // After an abort the error only echoes a halt that has already saved its outcome, and
      // "failed" would overwrite it. If a step fails by itself, this halt also stops its
      // neighbours that are still at work.
      if (!stopper.signal.aborted) this.halt(run, { status: 'failed', result: messageOf(error) })
    })
  }

  /**
   * A run loaded from its file has no entry in the map; then there is nothing to abort, and only
   * the outcome is saved.
   */
  private halt(run: RunRecord, outcome: Partial<RunRecord>): void {
    this.underWay.get(run.runId)?.stopper.abort()
    this.underWay.delete(run.runId)
    // Arguments are evaluated from left to right, so the message already has the new status.
    this.save(Object.assign(run, outcome), `The run is ${run.status}`)
  }

  private async work(run: RunRecord, signal: AbortSignal): Promise<void> {
    // The files aren't part of the saved run, so a resumed one looks at the project afresh.
    const project = await lookAt(this.agent.cwd, signal)
    signal.throwIfAborted()
    for (const phase of PHASES) {
      // Steps that were queued or broken off are both open; finished ones keep their result. If
      // one of two was done before a pause, only the other runs now.
      const open = run.agents.filter((step) => step.phase === phase && step.status !== 'done')
      if (open.length === 0) continue
      // On first reaching the report, the phase is noted and the run pauses. After the resume
      // currentPhase is already "Report", so it goes on. The phase must be set before the halt
      // saves the run, or each resume would pause again.
      const isNew = run.currentPhase !== phase
      run.currentPhase = phase
      if (isNew && phase === PHASE_AFTER_PAUSE) {
        const resetHint = 'Resume to have it written'
        return this.halt(run, { status: 'paused', pauseReason: 'Ready for the report', resetHint })
      }
      this.save(run, `Phase ${phase}`)
      // If one step rejects, this does so at once without waiting for the others.
      await Promise.all(open.map((step, place) => this.step(run, step, place, project, signal)))
    }
    // Reversed, the results begin with the summary, the last step.
    const results = run.agents.toReversed().map(({ label, result }) => [label, result])
    this.halt(run, { status: 'completed', result: Object.fromEntries(results) })
  }

  private async step(
    run: RunRecord,
    record: StepRecord,
    place: number,
    project: Project,
    signal: AbortSignal,
  ): Promise<void> {
    const { cwd, model } = this.agent
    const session = this.keepsSessions
      ? Session.create(projectSessionFolder('vell', cwd), cwd)
      : null
    session?.append('session_info', { name: `workflow:${run.runId} ${record.label}` })
    // The place counts among the open steps: at a pace of 1, the first rests 55 milliseconds at a
    // time and the second 82.5.
    await runStep(STEPS[record.id - 1]!, record, {
      project,
      session,
      // The steps of a phase end one after the other.
      restMs: model.pace * PACES_A_REST * (1 + place / 2),
      signal,
      save: () => this.save(run),
    })
    this.save(run, `Done: ${record.label}`)
  }

  /**
   * Without news no log line is added, as when a step saves before a rest.
   */
  private save(run: RunRecord, news?: string): void {
    if (news) run.logs.push(`${new Date().toISOString()} ${news}`)
    const sum = (field: 'input' | 'output') =>
      run.agents.reduce((total, step) => total + (step.tokenUsage?.[field] ?? 0), 0)
    // The sums are made anew from the steps at each save, so that saving often counts nothing
    // twice. Steps without usage yet add 0.
    run.tokenUsage = tokenUsage(sum('input'), sum('output'))
    run.durationMs = Date.now() - Date.parse(run.startedAt)
    saveRun(this.agent.cwd, run)
  }
}
