import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { buildElsewhere } from '../../dev/build'

declare module 'vitest' {
  interface ProvidedContext {
    /** The built application that all end-to-end tests run. */
    appDir: string
  }
}

export default async function setup(project: TestProject): Promise<() => void> {
  // Addresses have more than one spelling of a tilde and a space.
  const appDir = mkdtempSync(join(tmpdir(), 'vell~corvane build-'))
  await buildElsewhere(appDir)
  project.provide('appDir', appDir)
  return () => rmSync(appDir, { recursive: true, force: true })
}
