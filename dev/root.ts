import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

/** The checkout. */
export const ROOT = fileURLToPath(new URL('..', import.meta.url)).replace(/[\\/]$/, '')

/** npm runs its scripts in the checkout, but a path is meant from where it was typed. */
export const typedPath = (path: string): string => resolve(process.env.INIT_CWD ?? '', path)

/**
 * In a built application: the practice agent as one script. It is no module, and only below
 * `node_modules` does Node not take it for one of ours.
 */
export const PRACTICE_AGENT = join('dist', 'node_modules', 'practice-agent', 'cli.js')

/** For the shell, before the application's folder: they connect it to the practice site. */
export const PRACTICE_SWITCHES = ['--require', join(ROOT, 'dev', 'practice-site', 'internet.js')]
