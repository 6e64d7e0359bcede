import { messageOf } from '../../../../shared/values'
import { lazily } from '../../../controls/lazily'
import { useTranslation } from '../../../i18n'

/** With the library that draws it: much code for a view that many never open. */
export const RoomCanvas = lazily(async () => (await import('./team-room-canvas')).TeamRoomCanvas, {
  Loading: RoomLoading,
  Failure: RoomFailure,
})

function RoomLoading() {
  const { t } = useTranslation()
  return (
    <div className="room-frame">
      <p className="room-notice muted">{t('team.dashboard.sceneLoading')}</p>
    </div>
  )
}

function RoomFailure({ error, onRetry }: { error: unknown; onRetry: () => void }) {
  const { t } = useTranslation()
  return (
    <div className="room-frame">
      <div role="alert" className="room-notice">
        <strong>{t('team.dashboard.sceneFailed')}</strong>
        <span className="muted">{messageOf(error)}</span>
        <button type="button" onClick={onRetry}>
          {t('common.retry')}
        </button>
      </div>
    </div>
  )
}
