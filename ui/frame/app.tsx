import './app.css'
import { useAppStore } from '../store'
import { useInitialize, useMenuActions, useVellEvents } from '../store/subscriptions'
import { VIEWS } from './views'

export function App() {
  useVellEvents()
  useMenuActions()
  useInitialize()
  const currentView = useAppStore((state) => state.currentView)
  const Chat = VIEWS.chat
  const Current = currentView === 'chat' ? undefined : VIEWS[currentView]
  return (
    <div className="app">
      <div className="app-body">
        <main className="app-main">
          {/* The chat stays mounted, so that a draft, the scroll position and a live turn survive. */}
          <div className="app-view" hidden={currentView !== 'chat'}>
            {Chat && <Chat />}
          </div>
          {Current && (
            <div className="app-view">
              <Current />
            </div>
          )}
        </main>
      </div>
    </div>
  )
}
