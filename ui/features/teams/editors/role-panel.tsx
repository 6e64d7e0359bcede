import { Download, Eye, EyeOff, Upload } from 'lucide-react'
import { useState } from 'react'
import { TEAM_DESCRIPTION_MAX, TEAM_NAME_MAX } from '../../../../shared/teams/role-rules'
import type { TeamRolesReport, TeamRoleWithPrompt } from '../../../../shared/types/teams'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { EditorFrame, EditorLoading } from './editor-frame'
import { type LibraryPick, PromptLibrary } from './prompt-library'
import { createTeamRoleDraft } from './role-draft'
import { RoleForm } from './role-form'
import { storedDraft } from './stored-draft'
import { type DraftKind, useDraftEditor } from './use-draft-editor'

const ROLES: DraftKind<TeamRoleWithPrompt, TeamRolesReport> = {
  scope: 'roles',
  draft: storedDraft<TeamRoleWithPrompt>({
    read: (state) => state.teamRoleDraft,
    write: (draft) => useAppStore.getState().setTeamRoleDraft(draft),
    identify: ({ role }) => role,
  }),
  fields: {
    name: 'team.roles.nameLabel',
    description: 'team.roles.descriptionLabel',
    prompt: 'team.roles.promptSectionLabel',
    skills: 'team.roles.skillsSection',
    tools: 'team.roles.toolsSection',
    model: 'team.roles.modelLabel',
    thinking: 'team.roles.thinkingLabel',
    contextMode: 'team.roles.contextLabel',
    workspaceMode: 'team.roles.workspaceLabel',
    showConfigFile: 'team.roles.showConfigFileLabel',
  },
  listed: ({ roles }) => roles,
  list: () => window.vellDesktop.teamRoles.list(),
  async save(draft, replaces) {
    const answer = await window.vellDesktop.teamRoles.save({ ...draft, replaces })
    if ('changed' in answer) return answer
    return { draft: { role: answer.role, prompt: draft.prompt }, report: answer.report }
  },
  remove: (id) => window.vellDesktop.teamRoles.remove(id),
  openFolder: (id) => window.vellDesktop.teamRoles.openFolder(id),
  refusal: { prefix: 'role-invalid:', other: 'team.roles.issue.nameInvalid' },
}

/** The library of roles: how each kind of teammate starts. */
export function TeamRolesPanel() {
  const { t } = useTranslation()
  const editor = useDraftEditor(ROLES)
  const [isLibraryOpen, setLibraryOpen] = useState(false)
  const { draft, report, isBusy, attempt, setProblems, setNotice } = editor
  if (!report) return <EditorLoading scope="roles" error={editor.loadError} />

  async function importRole() {
    if (!(await editor.confirmDiscard())) return
    await attempt(async () => {
      const found = await window.vellDesktop.teamRoles.importFromFile()
      if (!found.ok) {
        if (!found.canceled) setProblems([found.error || t('team.roles.importFailed')])
        return
      }
      const { role, prompt, issues } = found
      if (!(await editor.offer({ role, prompt }))) return
      setProblems(issues.map(({ code, detail }) => editor.issueText(code, detail)))
      setNotice(t('team.roles.imported'))
    })
  }

  async function exportRole() {
    if (!draft) return
    await attempt(async () => {
      const written = await window.vellDesktop.teamRoles.exportToFile(draft)
      if (written.ok) setNotice(t('team.roles.exported', { path: written.path }))
      else if (!written.canceled) {
        setProblems([written.error || t('team.roles.exportFailed')])
      }
    })
  }

  async function applyLibraryPrompt({ role: picked, prompt }: LibraryPick) {
    const { teamRoleDraft: before, requestConfirm } = useAppStore.getState()
    setLibraryOpen(false)
    if (!before) return
    const isWanted =
      !before.prompt.trim() ||
      (await requestConfirm({
        title: t('team.roles.promptImportConfirmTitle'),
        message: t('team.roles.promptImportConfirmMessage', { name: picked.name }),
        confirmLabel: t('team.roles.promptImportConfirmAction'),
        danger: true,
      }))
    const { teamRoleDraft: now, setTeamRoleDraft } = useAppStore.getState()
    if (!isWanted || now?.role.id !== before.role.id) return
    const { role } = now
    const name = role.name.trim() ? role.name : picked.name.slice(0, TEAM_NAME_MAX)
    const description = role.description.trim()
      ? role.description
      : picked.description.slice(0, TEAM_DESCRIPTION_MAX)
    setTeamRoleDraft({ role: { ...role, name, description }, prompt })
    setProblems([])
    setNotice(t('team.roles.promptImported', { name: picked.name }))
  }

  const importButton = (
    <button
      type="button"
      title={t('team.roles.importHint')}
      disabled={isBusy}
      onClick={() => void importRole()}
    >
      <Download />
      {t('common.import')}
    </button>
  )
  return (
    <>
      <EditorFrame
        editor={editor}
        root={report.rolesRoot}
        make={() => ({
          role: createTeamRoleDraft(crypto.randomUUID(), new Date().toISOString(), report.engine),
          prompt: '',
        })}
        rowDetail={({ role }) => (
          <>
            <code className="muted">{role.id.slice(0, 8)}</code>
            {role.ui.showConfigFile ? <Eye /> : <EyeOff />}
          </>
        )}
        hintActions={importButton}
        actions={
          <>
            {importButton}
            <button
              type="button"
              title={t('team.roles.exportHint')}
              disabled={isBusy}
              onClick={() => void exportRole()}
            >
              <Upload />
              {t('common.export')}
            </button>
          </>
        }
      >
        {draft && (
          <RoleForm
            draft={draft}
            report={report}
            onOpenLibrary={() => setLibraryOpen(true)}
            onOpenFolder={() => void editor.openFolder()}
          />
        )}
      </EditorFrame>
      {isLibraryOpen && (
        <PromptLibrary
          onClose={() => setLibraryOpen(false)}
          onPick={(pick) => void applyLibraryPrompt(pick)}
        />
      )}
    </>
  )
}
