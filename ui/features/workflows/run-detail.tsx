/*
 * Shows one run under a header with tabs for its overview, script, logs and results. The tabs are
 * worked out on each render from what the run holds at that time, so they can come and go as a new
 * run object arrives. State keeps just the name of the chosen tab, and the body is looked up from
 * it.
 */
import { Code, FileText, LayoutGrid, ScrollText } from 'lucide-react'
import { memo, useState } from 'react'
import type { WorkflowAgentDetail, WorkflowRunDetail } from '../../../shared/types/workflows'
import { useTranslation } from '../../i18n'
import type { RunRef } from '../../model/workflows/runs'
import { CodeText, WorkflowCopyButton } from './parts'
import { WorkflowResult } from './result/workflow-result'
import { RunHeader } from './run-header'
import { AgentGrid } from './steps/agent-grid'
import { PhaseStepper } from './steps/phase-stepper'

export const RunDetail = memo(function RunDetail({
  run,
  onBack,
  onRefresh,
  onSelectAgent,
}: {
  run: WorkflowRunDetail
  onBack: () => void
  onRefresh: (run: RunRef) => void
  onSelectAgent: (agent: WorkflowAgentDetail) => void
}) {
  const { t } = useTranslation()
  // The name stays when its tab disappears, so the reader is back on that tab once it has content
  // again.
  const [chosen, setChosen] = useState('overview')
  const { script, logs, resultText } = run
  const overview = (
    <>
      <PhaseStepper run={run} />
      <h2 className="workflow-caption">{t('workflows.detail.stepsHeading')}</h2>
      <AgentGrid run={run} onSelect={onSelectAgent} />
    </>
  )
  // An empty script, log or result gives a falsy body, and the filter drops its tab. The bodies
  // are only elements here: nothing inside them renders until one is placed in the panel.
  const tabs = (
    [
      { name: 'overview', Icon: LayoutGrid, body: overview },
      { name: 'script', Icon: Code, body: script && <Script text={script} /> },
      {
        name: 'logs',
        Icon: ScrollText,
        body: logs.length > 0 && <CodeText text={logs.join('\n')} />,
      },
      { name: 'results', Icon: FileText, body: resultText && <WorkflowResult text={resultText} /> },
    ] as const
  ).filter(({ body }) => body)
  // The overview body is always an element, so it survives the filter and the first tab is sure to
  // exist.
  const shown = tabs.find(({ name }) => name === chosen) ?? tabs[0]!

  // The panel is keyed by the tab's name, so a switch mounts a new one, and the opened parts of a
  // result start afresh.
  return (
    <>
      <div className="workflow-subhead">
        <RunHeader run={run} onBack={onBack} onRefresh={() => onRefresh(run)} />
        <div role="tablist" className="workflow-tabs" aria-label={run.workflowName}>
          {tabs.map(({ name, Icon }) => (
            <button
              key={name}
              type="button"
              role="tab"
              className="quiet"
              aria-selected={name === shown.name}
              onClick={() => setChosen(name)}
            >
              <Icon />
              {t(`workflows.tabs.${name}`)}
            </button>
          ))}
        </div>
      </div>
      <div
        key={shown.name}
        role="tabpanel"
        className="workflow-body"
        aria-label={t(`workflows.tabs.${shown.name}`)}
      >
        {shown.body}
      </div>
    </>
  )
})

/**
 * The button copies the script as it came, not what CodeText makes of it for display.
 */
const Script = ({ text }: { text: string }) => (
  <div className="workflow-script">
    <WorkflowCopyButton text={text} />
    <CodeText text={text} />
  </div>
)
