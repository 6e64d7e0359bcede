import { useEffect, useLayoutEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import type { AgentEngineKind } from '../../../../shared/types/agent'
import type { TeamStoreProblem } from '../../../../shared/types/teams'
import { isSameData } from '../../../../shared/values'
import { useBusy } from '../../../controls/use-busy'
import { formatIpcError } from '../../../failures'
import { i18n, type TextKey, useTranslation } from '../../../i18n'
import { type AppStore, useAppStore } from '../../../store'

interface Report {
  engine: AgentEngineKind
  problems: TeamStoreProblem[]
  teamsExtensionPath: string | null
}

/** Where the texts of each editor are in the catalogue. */
export type EditorScope = 'roles' | 'config'

/** Roles and squads are kept alike: a list of them, one of which is edited as a draft. */
export interface DraftKind<Draft, R extends Report> {
  scope: EditorScope
  /** The draft is in the page's store, where it outlives the editor. */
  read: (state: AppStore) => Draft | null
  write: (draft: Draft | null) => void
  identify: (draft: Draft) => { id: string; name: string }
  listed: (report: R) => readonly Draft[]
  list: () => Promise<R>
  save: (draft: Draft) => Promise<{ draft: Draft; report: R }>
  remove: (id: string) => Promise<R>
  openFolder: (id?: string) => Promise<string>
  /** Begins a refusal that lists the codes of what is wrong; an unknown code reads like `other`. */
  refusal: { prefix: string; other: TextKey }
}

/** A save goes on when its tab is left. Whoever lists next waits for it, so as to see its outcome. */
let changing: Promise<unknown> = Promise.resolve()

const isTextKey = (key: string): key is TextKey => i18n.exists(key)

export function useDraftEditor<Draft, R extends Report>(kind: DraftKind<Draft, R>) {
  const { t } = useTranslation()
  const draft = useAppStore(kind.read)
  const [report, setReport] = useState<R | null>(null)
  const [loadError, setLoadError] = useState<string | null>(null)
  const [problems, setProblems] = useState<string[]>([])
  const [notice, setNotice] = useState<string | null>(null)
  const { isBusy, run } = useBusy()

  const entries = report ? kind.listed(report) : []
  const id = draft && kind.identify(draft).id
  const stored = entries.find((entry) => kind.identify(entry).id === id) ?? null
  const isDirty = draft !== null && !isSameData(stored, draft)

  useEffect(() => {
    changing.then(kind.list).then(setReport, (error) => setLoadError(formatIpcError(error)))
  }, [kind])

  const [first] = entries
  // Before anything is drawn without one.
  useLayoutEffect(() => {
    if (!draft && first) kind.write(first)
  }, [kind, draft, first])

  const now = () => kind.read(useAppStore.getState())

  /** The draft that belongs to the report comes after it, unless the user has gone on meanwhile. */
  function settle(next: R, following: Draft | null) {
    // Drawn with the old report, the draft would look changed, or a deleted one come back.
    flushSync(() => setReport(next))
    const current = now()
    if (current === draft || current === stored) kind.write(following)
  }

  function clear() {
    setProblems([])
    setNotice(null)
  }

  function open(next: Draft | null) {
    kind.write(next)
    clear()
  }

  const askToDiscard = () =>
    useAppStore.getState().requestConfirm({
      title: t(`team.${kind.scope}.unsavedTitle`),
      message: t(`team.${kind.scope}.unsavedMessage`),
      confirmLabel: t(`team.${kind.scope}.discard`),
      danger: true,
    })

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
    const attempted = attempt(work)
    changing = attempted
    return attempted
  }

  return {
    scope: kind.scope,
    identify: kind.identify,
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
      if (now() !== draft && !(await askToDiscard())) return false
      kind.write(next)
      return true
    },
    async create(make: () => Draft) {
      if (await confirmDiscard()) open(make())
    },
    async select(entry: Draft) {
      if (kind.identify(entry).id === id) return
      if (await confirmDiscard()) open(entry)
    },
    save: () =>
      change(async () => {
        if (!draft) return
        const saved = await kind.save(draft)
        settle(saved.report, saved.draft)
      }),
    revert() {
      if (!stored) return
      kind.write(stored)
      setProblems([])
    },
    async remove() {
      if (!draft || !id) return
      if (!stored) return open(null)
      const isWanted = await useAppStore.getState().requestConfirm({
        title: t(`team.${kind.scope}.deleteConfirmTitle`),
        message: t(`team.${kind.scope}.deleteConfirmMessage`, {
          name: kind.identify(stored).name || id,
        }),
        confirmLabel: t('common.delete'),
        danger: true,
      })
      if (!isWanted) return
      await change(async () => settle(await kind.remove(id), null))
    },
    async openFolder() {
      const problem = await kind.openFolder(id ?? undefined).catch(formatIpcError)
      if (problem) setProblems([problem])
    },
  }
}

export type TeamEditor<Draft> = ReturnType<typeof useDraftEditor<Draft, Report>>
