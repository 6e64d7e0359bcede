import { useEffect, useState } from 'react'
import type {
  TeamSettingsReport,
  TeamSquad,
  TeamSquadsReport,
} from '../../../../shared/types/teams'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { EditorFrame, EditorLoading } from './editor-frame'
import { createTeamSquadDraft } from './squad-draft'
import { SquadForm } from './squad-form'
import { storedDraft } from './stored-draft'
import { type DraftKind, useDraftEditor } from './use-draft-editor'

const SQUADS: DraftKind<TeamSquad, TeamSquadsReport> = {
  scope: 'config',
  draft: storedDraft<TeamSquad>({
    read: (state) => state.teamSquadDraft,
    write: (draft) => useAppStore.getState().setTeamSquadDraft(draft),
    identify: (squad) => squad,
  }),
  fields: {
    name: 'team.config.nameLabel',
    description: 'team.config.descriptionLabel',
    workspacePath: 'team.config.workspaceLabel',
    style: 'team.config.styleLabel',
    autoSummarize: 'team.config.autoSummaryLabel',
    members: 'team.config.rosterSection',
  },
  listed: ({ squads }) => squads,
  list: () => window.vellDesktop.teamSquads.list(),
  async save(draft, replaces) {
    const answer = await window.vellDesktop.teamSquads.save({ squad: draft, replaces })
    return 'changed' in answer ? answer : { draft: answer.squad, report: answer.report }
  },
  remove: (id) => window.vellDesktop.teamSquads.remove(id),
  openFolder: (id) => window.vellDesktop.teamSquads.openFolder(id),
  refusal: { prefix: 'squad-invalid:', other: 'team.config.issue.nameRequired' },
}

/** The teams that can be woken beside a session, each a list of roles in order. */
export function TeamSquadPanel() {
  const { t } = useTranslation()
  const editor = useDraftEditor(SQUADS)
  const settings = useTeamSettings()
  const [isPreviewOpen, setPreviewOpen] = useState(false)
  const { draft, report } = editor
  if (!report) return <EditorLoading scope="config" error={editor.loadError} />
  return (
    <EditorFrame
      editor={editor}
      root={report.squadsRoot}
      make={() => {
        setPreviewOpen(false)
        return createTeamSquadDraft(crypto.randomUUID(), new Date().toISOString())
      }}
      rowDetail={({ members }) => (
        <span className="badge" title={t('team.config.roleCountTitle', { count: members.length })}>
          {members.length}
        </span>
      )}
    >
      {draft && (
        <SquadForm
          draft={draft}
          report={report}
          settings={settings}
          isPreviewOpen={isPreviewOpen}
          onTogglePreview={() => setPreviewOpen(!isPreviewOpen)}
          onOpenFolder={() => void editor.openFolder()}
        />
      )}
    </EditorFrame>
  )
}

/** Without them, the styles and their defaults are missing, no more. */
function useTeamSettings(): TeamSettingsReport | null {
  const [settings, setSettings] = useState<TeamSettingsReport | null>(null)
  useEffect(() => {
    window.vellDesktop.team.get().then(setSettings, () => {})
  }, [])
  return settings
}
