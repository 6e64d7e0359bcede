import { useCallback, useEffect, useLayoutEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { TEAM_ROLE_PROMPT_FILE_NAME } from '../../../../shared/teams/role-rules'
import type { AgentEngineKind } from '../../../../shared/types/agent'
import type { TeamStoreProblem } from '../../../../shared/types/teams'
import { isSameData } from '../../../../shared/values'
import { useBusy } from '../../../controls/use-busy'
import { formatIpcError } from '../../../failures'
import { i18n, type TextKey, useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { createStaleGuard } from '../../../store/stale-guard'
import type { SaveOutcome, StoredDraft } from './stored-draft'

interface Report {
  engine: AgentEngineKind
  problems: TeamStoreProblem[]
  teamsExtensionPath: string | null
}

/** Where the texts of each editor are in the catalogue. */
export type EditorScope = 'roles' | 'config'

/** Roles and squads are kept alike: a list of them, one of which is edited as a draft. */
export interface DraftKind<Draft extends object, R extends Report> {
  scope: EditorScope
  draft: StoredDraft<Draft>
  /** What the form calls the fields. */
  fields: Record<string, TextKey>
  listed: (report: R) => readonly Draft[]
  list: () => Promise<R>
  /** Replaces nothing but the version that it is told. */
  save: (draft: Draft, replaces: Draft | null) => Promise<SaveOutcome<Draft, R>>
  remove: (id: string) => Promise<R>
  openFolder: (id?: string) => Promise<string>
  /** Begins a refusal that lists the codes of what is wrong; an unknown code reads like `other`. */
  refusal: { prefix: string; other: TextKey }
}

/** A save goes on when its tab is left. Whoever lists next waits for it, so as to see its outcome. */
let changing: Promise<unknown> = Promise.resolve()

const isTextKey = (key: string): key is TextKey => i18n.exists(key)

export function useDraftEditor<Draft extends object, R extends Report>(kind: DraftKind<Draft, R>) {
  const { t } = useTranslation()
  const { identify, now, open: openDraft } = kind.draft
  const draft = useAppStore(kind.draft.read)
  const [report, setReport] = useState<R | null>(null)
  const [loadError, setLoadError] = useState<string | null>(null)
  const [problems, setProblems] = useState<string[]>([])
  const [notice, setNotice] = useState<string | null>(null)
  const { isBusy, run } = useBusy()
  const [readings] = useState(createStaleGuard)

  const entries = report ? kind.listed(report) : []
  const id = draft && identify(draft).id
  const storedAs = (wanted: string | null) =>
    entries.find((entry) => identify(entry).id === wanted) ?? null
  const stored = storedAs(id)
  const isDirty = draft !== null && !isSameData(stored, draft)

  /** Before the draft changes: with the old report it would look edited, or a deleted one come back. */
  const show = useCallback((next: R) => {
    flushSync(() => setReport((shown) => (isSameData(shown, next) ? shown : next)))
  }, [])

  // The user comes back from an editor of their own.
  useEffect(() => {
    const load = async () => {
      const isLatest = readings.begin()
      try {
        await changing
        const next = await kind.list()
        if (isLatest()) show(next)
      } catch (error) {
        if (isLatest()) setLoadError(formatIpcError(error))
      }
    }
    void load()
    window.addEventListener('focus', load)
    return () => window.removeEventListener('focus', load)
  }, [kind, readings, show])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the chosen one was listed before a question
  useLayoutEffect(() => {
    if (report) kind.draft.follow(kind.listed(report))
  }, [kind, report, id])

  const [first] = entries
  // Before anything is drawn without one.
  useLayoutEffect(() => {
    if (!draft && first) openDraft(first, first)
  }, [openDraft, draft, first])

  function clear() {
    setProblems([])
    setNotice(null)
  }

  function open(next: Draft | null, base: Draft | null = null) {
    openDraft(next, base)
    clear()
  }

  const askToDiscard = () =>
    useAppStore.getState().requestConfirm({
      title: t(`team.${kind.scope}.unsavedTitle`),
      message: t(`team.${kind.scope}.unsavedMessage`),
      confirmLabel: t(`team.${kind.scope}.discard`),
      danger: true,
    })

  /** `edited` names the fields that were changed elsewhere too. */
  const askToReplace = (replaced: Draft, edited: string[] | 'deleted') => {
    const name = identify(replaced).name || t(`team.${kind.scope}.untitled`)
    const labels = Object.entries(kind.fields).filter(([field]) => edited.includes(field))
    const fields = labels.map(([, label]) => t(label, { file: TEAM_ROLE_PROMPT_FILE_NAME }))
    return useAppStore.getState().requestConfirm({
      message:
        edited === 'deleted'
          ? t('team.editor.deletedElsewhere', { name })
          : t('team.editor.changedElsewhere', { name, fields: fields.join(', ') }),
      confirmLabel: t(`team.${kind.scope}.save`),
      cancelLabel: t('editorGuard.keepEditing'),
      danger: true,
    })
  }

  const confirmDiscard = async () => !isDirty || askToDiscard()

  const problemText = (code: string) => {
    const key = `team.${kind.scope}.problem.${code}`
    return isTextKey(key) ? t(key) : code
  }

  const issueText = (code: string, detail = '') => {
    const key = `team.${kind.scope}.issue.${code}`
    return t(isTextKey(key) ? key : kind.refusal.other, { detail })
  }

  /** A refusal names no details, for which some texts have a place. */
  const refusalText = (code: string) => {
    const key = `team.${kind.scope}.refusal.${code}`
    return isTextKey(key) ? t(key) : issueText(code)
  }

  /** One thing at a time; why it failed is shown. */
  function attempt(work: () => Promise<void>): Promise<void> {
    clear()
    return run(
      work().catch((error) => {
        const message = formatIpcError(error)
        const { prefix } = kind.refusal
        setProblems(
          message.startsWith(prefix)
            ? message.slice(prefix.length).split(',').map(refusalText)
            : [message],
        )
      }),
    )
  }

  function change(work: () => Promise<void>): Promise<void> {
    // What is being read may be older than the change.
    readings.begin()
    const attempted = attempt(work)
    changing = attempted
    return attempted
  }

  return {
    scope: kind.scope,
    identify,
    draft,
    report,
    loadError,
    entries,
    stored,
    isDirty,
    isBusy,
    problems,
    notice,
    setProblems,
    setNotice,
    issueText,
    problemText,
    attempt,
    confirmDiscard,
    /** For a draft that comes after a wait: what the user did meanwhile isn't lost unasked. */
    async offer(next: Draft) {
      const isEdited = now() !== draft && kind.draft.isEdited()
      if (isEdited && !(await askToDiscard())) return false
      openDraft(next, storedAs(identify(next).id))
      return true
    },
    async create(make: () => Draft) {
      if (await confirmDiscard()) open(make())
    },
    async select(entry: Draft) {
      if (identify(entry).id === id) return
      if (await confirmDiscard()) open(entry, entry)
    },
    save: () =>
      change(async () => {
        const isSaved = await kind.draft.save(async (next, replaced) => {
          const outcome = await kind.save(next, replaced)
          if ('report' in outcome) show(outcome.report)
          return outcome
        }, askToReplace)
        if (!isSaved) show(await kind.list())
      }),
    revert() {
      if (!stored) return
      openDraft(stored, stored)
      setProblems([])
    },
    async remove() {
      if (!draft || !id) return
      if (!stored) return open(null)
      const isWanted = await useAppStore.getState().requestConfirm({
        title: t(`team.${kind.scope}.deleteConfirmTitle`),
        message: t(`team.${kind.scope}.deleteConfirmMessage`, {
          name: identify(stored).name || id,
        }),
        confirmLabel: t('common.delete'),
        danger: true,
      })
      if (!isWanted) return
      await change(async () => {
        show(await kind.remove(id))
        // What was typed meanwhile stays, as a new one.
        const left = now()
        if (left && identify(left).id === id) openDraft(left === draft ? null : left)
      })
    },
    async openFolder() {
      const problem = await kind.openFolder(id ?? undefined).catch(formatIpcError)
      if (problem) setProblems([problem])
    },
  }
}

export type TeamEditor<Draft extends object> = ReturnType<typeof useDraftEditor<Draft, Report>>
