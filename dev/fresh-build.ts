import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { BUILD_RECORD, newestBuild } from '../bin/builds.js'
import { ROOT } from './root'
import { readSourceState } from './source-state'

/** Builds the application of the checkout, unless nothing has changed since the last time. */
export async function buildIfChanged(): Promise<void> {
  const build = newestBuild(ROOT)
  if (build && readFileSync(join(build, BUILD_RECORD), 'utf8') === readSourceState()) return
  // The bundler takes longer to load than all the rest of a start.
  const { buildCheckout } = await import('./new-build')
  await buildCheckout()
}
