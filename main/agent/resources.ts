import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { app } from 'electron'

const RESOURCES_DIR_NAME = 'resources'

/** Where the files that ship beside the code may lie, packaged or not. The current folder never counts. */
export function agentResourcesDirs(): string[] {
  const appPath = app.getAppPath()
  const places = [appPath, process.resourcesPath, dirname(appPath), dirname(process.execPath)]
  const dirs = places.flatMap((place) => {
    const trimmed = place?.trim()
    return trimmed ? [join(trimmed, RESOURCES_DIR_NAME)] : []
  })
  return [...new Set(dirs)]
}

function agentResourcesDir(): string {
  const dirs = agentResourcesDirs()
  return dirs.find((dir) => existsSync(dir)) ?? dirs[0]!
}

export const agentResourcePath = (fileName: string): string => join(agentResourcesDir(), fileName)

/** The extensions that we hand to agents. */
export const agentExtensionPath = (fileName: string): string =>
  agentResourcePath(join('agent-extensions', fileName))
