import { isBrowserKey } from './keys'

const STYLE = `
:host { all: initial; color-scheme: inherit; }
dialog {
  box-sizing: border-box; min-width: 340px; max-width: min(640px, 90vw); padding: 20px;
  border: 1px solid #8884; border-radius: 10px; background: Canvas; color: CanvasText;
  font: 14px/1.45 system-ui, sans-serif; box-shadow: 0 16px 48px #0008;
}
dialog::backdrop { background: #0006; }
h1 { margin: 0 0 8px; font-size: 15px; }
p { margin: 0 0 8px; white-space: pre-wrap; overflow-wrap: anywhere; }
label { display: block; margin: 8px 0; }
footer { display: flex; justify-content: flex-end; gap: 8px; margin-top: 16px; }
button, input, select { font: inherit; }
button { padding: 5px 14px; border: 1px solid #8886; border-radius: 6px; background: #8882; color: inherit; }
button:hover { background: #8884; }
button.default { border-color: #2563eb; background: #2563eb; color: #fff; }
button.default:hover { background: #1d4ed8; }
input:not([type]) { box-sizing: border-box; width: 100%; padding: 6px 8px; border: 1px solid #8886;
  border-radius: 6px; background: Field; color: FieldText; }
input[aria-invalid=true] { border-color: #dc2626; outline-color: #dc2626; }
:focus-visible { outline: 2px solid #3b82f6; outline-offset: 1px; }
ul { box-sizing: border-box; width: 560px; max-width: 100%; height: 300px; margin: 8px 0; padding: 4px;
  overflow: auto; border: 1px solid #8884; border-radius: 6px; list-style: none; }
li { padding: 3px 8px; border-radius: 4px; cursor: default; }
li[aria-selected=true] { background: SelectedItem; color: SelectedItemText; }
`

type Child = Node | string

/** Builds an element, so that neither a text nor a file name is ever read as markup. */
export function make<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  properties: Partial<HTMLElementTagNameMap[K]> = {},
  ...children: Child[]
): HTMLElementTagNameMap[K] {
  const element = Object.assign(document.createElement(tag), properties)
  element.append(...children)
  return element
}

/** How each open dialog is cancelled, the topmost last. */
const cancels = new Set<() => void>()

// The page listens for Escape on the window too, for its own dialogs. This script was loaded first.
addEventListener(
  'keydown',
  (event) => {
    const cancel = [...cancels].at(-1)
    if (!cancel || event.key !== 'Escape' || event.isComposing) return
    event.preventDefault()
    event.stopImmediatePropagation()
    cancel()
  },
  true,
)

/** A modal dialog over the page, out of reach of the page's styles and key handlers. */
export function openFrame(title: string, onCancel: () => void, ...children: Child[]): () => void {
  const host = make('div')
  const root = host.attachShadow({ mode: 'open' })
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(STYLE)
  root.adoptedStyleSheets = [sheet]
  const dialog = make('dialog', { ariaLabel: title }, make('h1', {}, title), ...children)
  dialog.addEventListener('cancel', (event) => {
    event.preventDefault()
    onCancel()
  })
  dialog.style.fontFamily = getComputedStyle(document.body).fontFamily
  host.addEventListener('keydown', (event) => isBrowserKey(event) && event.preventDefault())
  for (const type of ['keydown', 'keyup', 'keypress', 'paste', 'copy', 'cut']) {
    host.addEventListener(type, (event) => event.stopPropagation())
  }
  host.addEventListener('contextmenu', (event) => {
    // The page's own menu would open behind the dialog.
    event.stopPropagation()
    if (!(event.composedPath()[0] instanceof HTMLInputElement)) event.preventDefault()
  })
  root.append(dialog)
  document.documentElement.append(host)
  const active = document.activeElement
  // Within another of these dialogs it names the host, which can't take the focus.
  const before = active?.shadowRoot?.activeElement ?? active
  dialog.showModal()
  cancels.add(onCancel)
  return () => {
    cancels.delete(onCancel)
    host.remove()
    // `dialog.close()` would give it back without the caret, and what is typed then would be lost.
    if (before instanceof HTMLElement) before.focus({ preventScroll: true })
  }
}
