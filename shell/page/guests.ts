import { callService } from './transport'

/** Puts a frame into an embedded view, with what the application lets it have. */
async function attach(view: Element): Promise<void> {
  view.replaceChildren()
  const src = view.getAttribute('src')
  if (!src) return
  const guest = await callService('attachGuest', {
    src,
    partition: view.getAttribute('partition') ?? '',
    plugins: view.hasAttribute('plugins'),
  })
  if (!guest || !view.isConnected || view.getAttribute('src') !== src) return
  const frame = document.createElement('iframe')
  if (guest.sandbox !== null) frame.setAttribute('sandbox', guest.sandbox)
  frame.title = view.getAttribute('title') ?? ''
  Object.assign(frame.style, { border: '0', width: '100%', height: '100%', background: 'white' })
  frame.src = guest.url
  frame.addEventListener('load', () => {
    for (const type of ['dom-ready', 'did-finish-load', 'did-stop-loading']) {
      view.dispatchEvent(new Event(type))
    }
  })
  view.replaceChildren(frame)
}

const viewsIn = (node: Node) =>
  node instanceof Element
    ? [...(node.matches('webview') ? [node] : []), ...node.querySelectorAll('webview')]
    : []

/** Gives the page's `<webview>` elements their content. */
export function watchGuests(): void {
  const observer = new MutationObserver((changes) => {
    const views = changes.flatMap((change) =>
      change.type === 'attributes'
        ? viewsIn(change.target)
        : [...change.addedNodes].flatMap(viewsIn),
    )
    for (const view of new Set(views)) if (view.isConnected) void attach(view)
  })
  observer.observe(document, {
    subtree: true,
    childList: true,
    attributes: true,
    attributeFilter: ['src'],
  })
}
