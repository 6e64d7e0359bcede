import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** The browser's own word for "never". */
const NO_PREDICTIONS = 2

function readPreferences(path: string): Record<string, unknown> {
  try {
    return JSON.parse(readFileSync(path, 'utf8'))
  } catch {
    // The browser starts anew as well with what it can't read.
    return {}
  }
}

/**
 * A page may ask for a connection before it asks for anything that goes over it. No filter of requests
 * sees that, and the server learns who looks at the page.
 */
export function refuseEarlyConnections(profileDir: string): void {
  const path = join(profileDir, 'Default', 'Preferences')
  const preferences = readPreferences(path)
  const before = preferences.net as { network_prediction_options?: number } | undefined
  if (before?.network_prediction_options === NO_PREDICTIONS) return
  const net = { ...before, network_prediction_options: NO_PREDICTIONS }
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, JSON.stringify({ ...preferences, net }))
}
