import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { buildApplication, ROOT } from './build'
import { converse, settled } from './conversation'
import { launch } from './launch'

const USAGE = `Usage: npm run shot -- [options] OUT.png

  --size 1400x900     size of the page
  --lang en           interface language
  --folder DIR        works on a copy of this folder
  --prompt TEXT       said to the practice agent; may be given several times
  --view NAME         opens a view by the name of its button`

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    size: { type: 'string', default: '1400x900' },
    lang: { type: 'string', default: 'en' },
    folder: { type: 'string' },
    prompt: { type: 'string', multiple: true, default: [] },
    view: { type: 'string' },
  },
})
const [out] = positionals
const [width, height] = values.size.split('x').map(Number)
if (!out || !width || !height) {
  console.error(USAGE)
  process.exit(1)
}

await buildApplication()
const scratch = mkdtempSync(join(tmpdir(), 'shot-'))
const folder = join(scratch, values.folder ? basename(resolve(values.folder)) : 'my-project')
if (values.folder) {
  const filter = (path: string) => basename(path) !== 'node_modules'
  cpSync(values.folder, folder, { recursive: true, filter })
} else mkdirSync(folder)

const app = await launch({
  appDir: ROOT,
  folder,
  settings: { language: values.lang, openToHomeOnLaunch: values.prompt.length === 0 },
})
try {
  const { page } = app
  await page.setViewportSize({ width, height })
  for (const prompt of values.prompt) await converse(page, prompt)
  if (values.view) await page.getByRole('button', { name: values.view }).first().click()
  await settled(page)
  await page.screenshot({ path: out })
  console.log(resolve(out))
} finally {
  await app.end()
  rmSync(scratch, { recursive: true, force: true })
}
