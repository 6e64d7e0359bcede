import './base.css'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { provideChineseFont } from './chinese-font'
import { restCaret } from './controls/caret'
import { endDoubleClickWhereItBegan } from './controls/double-click'
import { keepUndoInField } from './controls/field-undo'
import { makeRoomForPaste } from './controls/long-lines'
import { keepTextFromMenuKeys } from './controls/menu-keys'
import { copyFormulasAsTex, endSelectionWithText } from './controls/selected-text'
import { keepWordsFromControls } from './controls/stray-words'
import { watchTyping } from './controls/typing'
import { App } from './frame/app'
import { I18nProvider } from './i18n'
import { applyBootLanguage } from './language'

// Emoji in texts may draw late or from another font, but the page never waits for them.
requestIdleCallback(() => void document.fonts.load('16px "OpenMoji Color"').catch(() => {}))
applyBootLanguage()
provideChineseFont()
watchTyping()
restCaret()
keepUndoInField()
endDoubleClickWhereItBegan()
keepTextFromMenuKeys()
keepWordsFromControls()
document.addEventListener('copy', copyFormulasAsTex)
document.addEventListener('mouseup', endSelectionWithText)
document.addEventListener('paste', makeRoomForPaste, { capture: true })

const root = document.getElementById('root')
if (!root) throw new Error('Root element not found')
// The page asks for all that it shows when it is drawn, so that happens at once.
flushSync(() =>
  createRoot(root).render(
    <I18nProvider>
      <App />
    </I18nProvider>,
  ),
)
