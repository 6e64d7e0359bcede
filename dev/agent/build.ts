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

export async function buildAgent(outFile: string): Promise<void> {
  const code = await bundleAgent()
  // Somebody may be running the script that stands there: it is replaced, never written over.
  const temporary = `${outFile}.${process.pid}.tmp`
  mkdirSync(dirname(outFile), { recursive: true })
  writeFileSync(temporary, code)
  renameSync(temporary, outFile)
}
