/** The time to wrap a line grows with the square of its length: a megabyte takes ten seconds. */
const MAX_WRAPPED_LENGTH = 100_000

/** How a text field shows its text: one with a line that is too long to be wrapped is scrolled. */
export function wrapFor(text: string): 'soft' | 'off' {
  for (let start = 0; text.length - start > MAX_WRAPPED_LENGTH; ) {
    const end = text.indexOf('\n', start)
    if (end < 0 || end - start > MAX_WRAPPED_LENGTH) return 'off'
    start = end + 1
  }
  return 'soft'
}

/** Before the text arrives: the browser lays it out before anybody hears of it. */
export function makeRoomFor(text: string, target: EventTarget | null): void {
  if (target instanceof HTMLTextAreaElement && wrapFor(text) === 'off') target.wrap = 'off'
}

export const makeRoomForPaste = ({ clipboardData, target }: ClipboardEvent): void =>
  makeRoomFor(clipboardData?.getData('text/plain') ?? '', target)
