import type { WebFrameMain } from 'electron'
import { toAppUrl } from './addresses'

/** What a handler may know of a frame that speaks to it. */
export class Frame implements Pick<WebFrameMain, 'url' | 'parent'> {
  constructor(
    readonly id: string,
    readonly parent: WebFrameMain | null,
    private address = 'about:blank',
  ) {}

  navigate(address: string): void {
    this.address = address
  }

  get url(): string {
    return toAppUrl(this.address)
  }
}
