/**
 * Files reach the page from secure origins that exist only here, since a browser gives a page
 * from `file:` neither modules nor workers. The path stays whole, so both forms map one to one.
 */
const PAGE_ORIGIN = 'https://page.invalid'
/**
 * What a window begins with. Its origin makes the browser start the process that the page will use;
 * only one that waits for its page for long gets to show it.
 */
export const BLANK_PAGE = `${PAGE_ORIGIN}/`
const GUEST_DOMAIN = 'preview.invalid'

const slug = (partition: string) => partition.toLowerCase().replace(/[^a-z0-9]+/g, '-') || 'default'

export const guestOrigin = (partition: string) => `https://${slug(partition)}.${GUEST_DOMAIN}`

export const isPageAddress = (url: string) => url.startsWith(`${PAGE_ORIGIN}/`)
export const isGuestAddress = (url: string) => /^https:\/\/[a-z0-9-]+\.preview\.invalid\//.test(url)

const isServed = (url: string) => isPageAddress(url) || isGuestAddress(url)

/** The address as the application knows it. */
export const toAppUrl = (url: string): string =>
  isServed(url) ? `file://${url.slice(url.indexOf('/', 'https://'.length))}` : url

/** The address as the browser knows it. */
export const toBrowserUrl = (url: string, origin = PAGE_ORIGIN): string =>
  url.startsWith('file:///') ? origin + url.slice('file://'.length) : url
