import { cpSync, mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { parseArgs } from 'node:util'
import { BUNDLED_LANGUAGES } from '../shared/i18n/languages'
import { converse, settled } from './conversation'
import { buildIfChanged } from './fresh-build'
import { type Launched, launch } from './launch'
import { ROOT, typedPath } from './root'

const USAGE = `Usage: npm run shot -- [options] OUT.png

  --size 1400x900     size of the page
  --lang en           interface language (${BUNDLED_LANGUAGES.join(', ')})
  --folder DIR        works on a copy of this folder
  --prompt TEXT       said to the practice agent; may be given several times
  --view NAME         opens a view by the name of its button`

const VIEW_TIMEOUT_MS = 5000

function readArguments() {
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
  const [out, ...more] = positionals
  const [, width, height] = (/^([1-9]\d*)x([1-9]\d*)$/.exec(values.size) ?? []).map(Number)
  if (!out || more.length > 0) throw new Error('Name one file for the picture.')
  if (!/\.(png|jpe?g)$/i.test(out)) throw new Error('The picture is a .png or .jpg file.')
  if (!width || !height) throw new Error(`No size: ${values.size}`)
  if (!BUNDLED_LANGUAGES.includes(values.lang)) throw new Error(`No language: ${values.lang}`)
  const folder = values.folder && typedPath(values.folder)
  if (folder && !isFolder(folder)) throw new Error(`No folder: ${folder}`)
  return { ...values, folder, out: typedPath(out), width, height }
}

const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false

type Options = ReturnType<typeof readArguments>

function readArgumentsOrExit(): Options {
  try {
    return readArguments()
  } catch (error) {
    console.error(`${(error as Error).message}\n\n${USAGE}`)
    process.exit(1)
  }
}

async function openView(page: Launched['page'], name: string): Promise<void> {
  const button = page.getByRole('button', { name }).first()
  await button.click({ timeout: VIEW_TIMEOUT_MS }).catch(() => {
    throw new Error(`No button "${name}" to click here`)
  })
}

async function takePicture({ page }: Launched, options: Options): Promise<void> {
  const { width, height, prompt: prompts, view, out } = options
  await page.setViewportSize({ width, height })
  for (const [index, prompt] of prompts.entries()) {
    if (await converse(page, prompt)) continue
    const unsaid = prompts.length - index - 1
    console.log(`The agent waits for an answer${unsaid ? `; not said: ${unsaid} more` : ''}.`)
    break
  }
  if (view) await openView(page, view)
  await settled(page)
  await page.screenshot({ path: out })
  console.log(out)
}

const options = readArgumentsOrExit()
await buildIfChanged()

const scratch = mkdtempSync(join(tmpdir(), 'shot-'))
const folder = join(scratch, options.folder ? basename(options.folder) : 'my-project')
mkdirSync(folder)
const stopped = new Promise<never>((_, reject) => {
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.once(signal, () => reject(new Error('Stopped')))
})
let launching: Promise<Launched> | undefined
try {
  if (options.folder) {
    const filter = (path: string) => basename(path) !== 'node_modules'
    cpSync(options.folder, folder, { recursive: true, verbatimSymlinks: true, filter })
  }
  const settings = { language: options.lang, openToHomeOnLaunch: options.prompt.length === 0 }
  launching = launch({ appDir: ROOT, folder, settings })
  await Promise.race([stopped, launching.then((app) => takePicture(app, options))])
} catch (error) {
  console.error(String(error))
  process.exitCode = 1
} finally {
  await launching?.then(
    (app) => app.end(),
    () => {},
  )
  rmSync(scratch, { recursive: true, force: true })
}
process.exit()
