import { listenLast } from './listen-last'
import { send } from './transport'

const open = (url: string | URL | undefined, frameName = '', features = '') =>
  send({
    type: 'open-window',
    url: new URL(url || 'about:blank', document.baseURI).href,
    frameName,
    features,
  })

const isHere = (target: string) => ['', '_self', '_top', '_parent'].includes(target.toLowerCase())

const opensWindow = (event: MouseEvent, link: HTMLAnchorElement) =>
  event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || !isHere(link.target)

function takeLink(event: MouseEvent): void {
  if (event.defaultPrevented || event.button > 1) return
  const link = event
    .composedPath()
    .find(
      (node): node is HTMLAnchorElement => node instanceof HTMLAnchorElement && node.href !== '',
    )
  if (!link || !opensWindow(event, link)) return
  event.preventDefault()
  open(link.href, link.target)
}

/** A form opens a window too, when it or its button says so. */
function takeForm(event: SubmitEvent): void {
  const { defaultPrevented, submitter } = event
  const form = event.target as HTMLFormElement
  const target = submitter?.getAttribute('formtarget') ?? form.target
  if (defaultPrevented || form.method === 'dialog' || isHere(target)) return
  event.preventDefault()
  open(submitter?.getAttribute('formaction') ?? form.action, target)
}

/** What the browser loads without a request can't be asked about, and nothing of ours lies there. */
function stay(event: NavigateEvent): void {
  const { destination, downloadRequest, hashChange } = event
  const asksNobody = /^(?:about|blob|data):/i.test(destination.url)
  if (asksNobody && !hashChange && downloadRequest === null) event.preventDefault()
}

/** New windows are the application's to decide on, so none opens by itself. */
export function watchNewWindows(): void {
  window.open = (url, name, features) => {
    open(url, name, features)
    return null
  }
  navigation.addEventListener('navigate', stay)
  listenLast('click', takeLink)
  listenLast('auxclick', takeLink)
  listenLast('submit', takeForm)
}
