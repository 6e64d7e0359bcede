import { RelativeTime } from '../../controls/relative-time-label'
import { modelDisplayName } from '../../model/agent-models/model-names'
import { useCustomModels } from './bubble-settings'

export function ModelHeader({
  provider,
  model,
  timestamp,
}: {
  provider: string | undefined
  model: string
  timestamp: number | undefined
}) {
  const customModels = useCustomModels()
  return (
    <div className="chat-model">
      <span className="truncate">{provider}</span>
      <span>·</span>
      <span className="truncate">{modelDisplayName(model, customModels)}</span>
      {timestamp !== undefined && (
        <>
          <span>·</span>
          <RelativeTime timestamp={timestamp} />
        </>
      )}
    </div>
  )
}
