import type { Accelerator } from './messages'

const KEYS: Record<string, string> = {
  plus: '+',
  space: ' ',
  esc: 'escape',
  return: 'enter',
  up: 'arrowup',
  down: 'arrowdown',
  left: 'arrowleft',
  right: 'arrowright',
}

/** Reads an accelerator such as "CmdOrCtrl+Shift+N". */
export function parseAccelerator(
  text: string,
  platform: string = process.platform,
): Accelerator | null {
  const isMac = platform === 'darwin'
  const accelerator = { key: '', ctrl: false, shift: false, alt: false, meta: false }
  for (const part of text.toLowerCase().split('+')) {
    if (['cmdorctrl', 'commandorcontrol'].includes(part))
      accelerator[isMac ? 'meta' : 'ctrl'] = true
    else if (['ctrl', 'control'].includes(part)) accelerator.ctrl = true
    else if (['cmd', 'command', 'super', 'meta'].includes(part)) accelerator.meta = true
    else if (['alt', 'option'].includes(part)) accelerator.alt = true
    else if (part === 'shift') accelerator.shift = true
    else accelerator.key = KEYS[part] ?? part
  }
  return accelerator.key ? accelerator : null
}
