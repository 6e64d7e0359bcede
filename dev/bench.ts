import { readdirSync } from 'node:fs'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { Figure } from './bench/support/figures'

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
  let allOk = true
  for (const name of wanted.length > 0 ? wanted : known) {
    console.log(`\n${name}`)
    const { default: measure } = await import(pathToFileURL(`${folder}${name}.ts`).href)
    for (const { name: what, value, bound, ok } of (await measure()) as Figure[]) {
      const limit = bound === undefined ? '' : `  (at most ${bound})${ok ? '' : '  TOO MUCH'}`
      console.log(`  ${String(Number(value.toFixed(2))).padStart(10)}  ${what}${limit}`)
      allOk &&= ok
    }
  }
  return allOk
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  process.exit((await main(process.argv.slice(2))) ? 0 : 1)
}
