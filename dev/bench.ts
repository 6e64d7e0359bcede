import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { Figure } from './bench/support/figures'

const SCRIPT = fileURLToPath(import.meta.url)

async function main(wanted: string[]): Promise<boolean> {
  const folder = fileURLToPath(new URL('./bench/', import.meta.url))
  const known = readdirSync(folder)
    .filter((file) => file.endsWith('.ts'))
    .map((file) => file.slice(0, -'.ts'.length))
  const unknown = wanted.filter((name) => !known.includes(name))
  if (unknown.length > 0) {
    console.error(`Nothing measures ${unknown.join(', ')}. There are: ${known.join(', ')}`)
    return false
  }
  if (wanted.length === 1) return measure(wanted[0]!, `${folder}${wanted[0]}.ts`)
  // Each in a process of its own: what one leaves in memory would slow the next.
  const runs = (wanted.length > 0 ? wanted : known).map((name) =>
    spawnSync(process.execPath, [...process.execArgv, SCRIPT, name], { stdio: 'inherit' }),
  )
  return runs.every(({ status }) => status === 0)
}

async function measure(name: string, module: string): Promise<boolean> {
  console.log(`\n${name}`)
  const { default: figures } = await import(pathToFileURL(module).href)
  let allOk = true
  for (const { name: what, value, bound, ok } of (await figures()) as Figure[]) {
    const limit = bound === undefined ? '' : `  (at most ${bound})${ok ? '' : '  TOO MUCH'}`
    console.log(`  ${String(Number(value.toFixed(2))).padStart(10)}  ${what}${limit}`)
    allOk &&= ok
  }
  return allOk
}

if (process.argv[1] === SCRIPT) {
  process.exit((await main(process.argv.slice(2))) ? 0 : 1)
}
