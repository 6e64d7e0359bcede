import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'

const WANTED = {
  // "Never", in the browser's own word. A page may ask for a connection before it asks for anything that
  // goes over it: no filter of requests sees that, and the server learns who looks at the page.
  net: { network_prediction_options: 2 },
  // As Electron does. The browser's own word of a download would lie half outside our window.
  download: { prompt_for_download: true },
  download_bubble: { partial_view_enabled: false },
}

function readPreferences(path: string): Record<string, object | undefined> {
  try {
    return JSON.parse(readFileSync(path, 'utf8')) ?? {}
  } catch {
    // The browser starts anew as well with what it can't read.
    return {}
  }
}

/** Sets what no command-line switch of the browser sets. */
export function writePreferences(profileDir: string): void {
  const path = join(profileDir, 'Default', 'Preferences')
  const before = readPreferences(path)
  const next = { ...before }
  for (const [group, values] of Object.entries(WANTED))
    next[group] = { ...before[group], ...values }
  if (isDeepStrictEqual(next, before)) return
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, JSON.stringify(next))
}
