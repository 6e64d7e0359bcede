import { readdir, readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { Plugin } from 'vite'

export const CATALOGUE = /[\\/]locales[\\/][\w-]+[\\/]index\.ts$/

/** The page's script that holds the texts of all languages and nothing else. */
export const CATALOGUES_CHUNK = 'catalogues'

/** A module that exports the tables, each of which stays a string until it is first read. */
export function lazyTables(tables: [name: string, json: string][]): string {
  const getters = tables.map(([name, json]) => {
    const compact = JSON.stringify(JSON.parse(json))
    return `get ${name}() { return parsed.${name} ??= JSON.parse(${JSON.stringify(compact)}) }`
  })
  return `const parsed = {}\nexport default {\n${getters.join(',\n')}\n}\n`
}

/** All languages are at hand without a wait, yet no start pays for the ones that it doesn't speak. */
export const lazyCatalogues: Plugin = {
  name: 'lazy-catalogues',
  apply: 'build',
  load: {
    filter: { id: CATALOGUE },
    async handler(id) {
      const folder = dirname(id)
      // Not what an editor keeps beside them.
      const files = (await readdir(folder)).filter((file) => /^\w+\.json$/.test(file))
      const tables = files.map(async (file): Promise<[string, string]> => {
        this.addWatchFile(join(folder, file))
        return [basename(file, '.json'), await readFile(join(folder, file), 'utf8')]
      })
      return lazyTables(await Promise.all(tables))
    },
  },
}
