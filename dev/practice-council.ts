import { chmodSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { replaceFile } from './agent/build'
import { STAND_IN_NAMES } from './agent/stand-ins'
import { vellAgent } from './agent/testing'
import { ROOT } from './root'

/** Below `node_modules`, where Node doesn't take a script for one of our modules. */
const FOLDER = join(ROOT, 'node_modules', '.cache', 'practice-council')

/**
 * Installs the practice agent under the names of the council's other two members. Answers a search
 * path on which they come first, so that the real programs are never started in their place.
 */
export async function practiceCouncilEnv(
  folder = FOLDER,
  searchPath = process.env.PATH,
): Promise<{ PATH: string }> {
  const script = readFileSync(await vellAgent(), 'utf8')
  for (const name of STAND_IN_NAMES) {
    const path = join(folder, name)
    replaceFile(path, `#!${process.execPath}\n${script}`)
    chmodSync(path, 0o755)
    if (process.platform === 'win32') {
      replaceFile(`${path}.cmd`, `@"${process.execPath}" "${path}" %*\r\n`)
    }
  }
  return { PATH: `${folder}${delimiter}${searchPath}` }
}
