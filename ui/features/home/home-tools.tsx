import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { TOOLS, type Tool } from '../sidebar/tools'
import { SectionLabel } from './section'

export function HomeTools() {
  const { t } = useTranslation()
  return (
    <section className="card home-tools">
      <SectionLabel text={t('sidebar.tools.sectionLabel')} count={TOOLS.length} />
      <div>
        {TOOLS.map((tool) => {
          const label = t(tool.label)
          return (
            <button
              key={label}
              type="button"
              className="quiet"
              title={tool.title ? t(tool.title) : label}
              onClick={() => openTool(tool)}
            >
              <tool.Icon />
              <span>{label}</span>
            </button>
          )
        })}
      </div>
    </section>
  )
}

function openTool({ view }: Tool): void {
  const { setCurrentView, setWorkflowPanelOpen, openWorkflowRunsForWorkspace } =
    useAppStore.getState()
  // The runs take the place of whichever view shows them, and this one doesn't.
  setCurrentView(view ?? 'chat')
  if (view) setWorkflowPanelOpen(false)
  else openWorkflowRunsForWorkspace(null)
}
