import { Server } from 'lucide-react'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { StatusRow, StatusSection } from './status-section'

export function WorkspaceSection() {
  const { t } = useTranslation()
  const workspace = useAppStore((state) => state.activeWorkspace)
  if (!workspace) return null
  return (
    <StatusSection title={t('status.workspaceSection.title')} icon={<Server />}>
      <StatusRow label={t('status.row.name')} value={workspace.name} />
      <StatusRow
        label={t('status.row.path')}
        value={
          <span className="truncate status-short-path" title={workspace.path}>
            {workspace.path}
          </span>
        }
      />
    </StatusSection>
  )
}
