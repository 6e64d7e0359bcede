import { inBackground } from './failures'

/** Opens a page in the user's browser, which shows by itself whether it worked. */
export const openExternal = (url: string): void =>
  inBackground(window.vellDesktop.system.openExternal(url))
