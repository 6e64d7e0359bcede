import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, type Rollup } from 'vite'

/** Bundles a module and all it imports into one script that needs nothing but Node. */
export async function bundleForNode(entry: string, format: 'cjs' | 'es'): Promise<string> {
  const result = await build({
    configFile: false,
    logLevel: 'warn',
    build: {
      ssr: entry,
      write: false,
      target: 'node20',
      minify: false,
      rollupOptions: { output: { format, codeSplitting: false } },
    },
    ssr: { noExternal: true },
  })
  const [chunk] = (result as Rollup.RollupOutput).output
  return chunk.code
}

export function bundleAgent(): Promise<string> {
  return bundleForNode(fileURLToPath(new URL('./main.ts', import.meta.url)), 'cjs')
}

/** Puts a file in its place whole: somebody may be reading, or running, the one that stands there. */
export function replaceFile(path: string, content: string | Buffer): void {
  const temporary = `${path}.${process.pid}.tmp`
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(temporary, content)
  renameSync(temporary, path)
}

export async function buildAgent(outFile: string): Promise<void> {
  replaceFile(outFile, await bundleAgent())
}
