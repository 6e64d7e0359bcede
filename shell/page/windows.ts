import { send } from './transport'

const open = (url: string | URL | undefined, frameName = '', features = '') =>
  send({
    type: 'open-window',
    url: new URL(url || 'about:blank', document.baseURI).href,
    frameName,
    features,
  })

const opensWindow = (event: MouseEvent, link: HTMLAnchorElement) =>
  event.button === 1 ||
  event.ctrlKey ||
  event.metaKey ||
  event.shiftKey ||
  !['', '_self', '_top', '_parent'].includes(link.target)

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

/** New windows are the application's to decide on, so none opens by itself. */
export function watchNewWindows(): void {
  window.open = (url, name, features) => {
    open(url, name, features)
    return null
  }
  for (const type of ['click', 'auxclick'] as const) {
    const comeLast = () => {
      removeEventListener(type, takeLink)
      addEventListener(type, takeLink)
    }
    addEventListener(type, comeLast, true)
  }
}
