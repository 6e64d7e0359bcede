import { type ComponentProps, lazy, Suspense } from 'react'
import { messageOf } from '../../../shared/values'
import { ErrorBoundary } from '../../controls/error-boundary'
import { useTranslation } from '../../i18n'
import type { TeamRoomCanvas } from './team-room-canvas'

type CanvasProps = ComponentProps<typeof TeamRoomCanvas>

/** With the library that draws it: much code for a view that many never open. */
const fetchCanvas = () =>
  lazy(async () => ({ default: (await import('./team-room-canvas')).TeamRoomCanvas }))
let Canvas = fetchCanvas()

const DrawnRoom = (props: CanvasProps) => <Canvas {...props} />

export function RoomCanvas(props: CanvasProps) {
  const { t } = useTranslation()
  const showFailure = (error: unknown, retry: () => void) => (
    <div className="room-frame">
      <div role="alert" className="room-notice">
        <strong>{t('team.dashboard.sceneFailed')}</strong>
        <span className="muted">{messageOf(error)}</span>
        <button
          type="button"
          onClick={() => {
            // A lazy component remembers its failure.
            Canvas = fetchCanvas()
            retry()
          }}
        >
          {t('common.retry')}
        </button>
      </div>
    </div>
  )
  const loading = (
    <div className="room-frame">
      <p className="room-notice muted">{t('team.dashboard.sceneLoading')}</p>
    </div>
  )
  return (
    <ErrorBoundary fallback={showFailure}>
      <Suspense fallback={loading}>
        <DrawnRoom {...props} />
      </Suspense>
    </ErrorBoundary>
  )
}
