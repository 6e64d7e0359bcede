#!/usr/bin/env node
import { existsSync, readFileSync, statSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { ended } from './ended.js'
import { findApplication, findShell } from './find-application.js'
import { helpText } from './help.js'
import { startApplication } from './start-application.js'

const root = dirname(dirname(fileURLToPath(import.meta.url)))
const manifest = JSON.parse(readFileSync(resolve(root, 'package.json'), 'utf8'))
const args = process.argv.slice(2)
const asks = (...names) => args.some((arg) => names.includes(arg))

function fail(...lines) {
  for (const line of lines) console.error(line)
  process.exit(1)
}

if (asks('--help', '-h')) {
  console.log(helpText(manifest.version))
  process.exit(0)
}
if (asks('--version', '-v')) {
  console.log(manifest.version)
  process.exit(0)
}

const shell = findShell(root)
const application = findApplication(root, manifest.main)
// The build makes the shell's stand-in too.
const isOnlyUnbuilt = !application && existsSync(resolve(root, 'node_modules'))
if (!shell && !isOnlyUnbuilt) {
  fail(
    'Error: The desktop shell was not found. Install the dependencies first:',
    `  cd ${root} && npm install`,
  )
}
if (!application) fail('Error: App not built. Run "npm run build" first.')

const env = { ...process.env }
if (args[0] && !args[0].startsWith('-')) {
  const folder = resolve(args[0])
  if (!existsSync(folder)) fail(`Error: Path does not exist: ${folder}`)
  if (!statSync(folder).isDirectory()) fail(`Error: Not a folder: ${folder}`)
  env.VELL_DESKTOP_WORKSPACE = folder
}

// Before the start: a signal right after it would end us alone and leave the application running.
for (const signal of ['SIGINT', 'SIGTERM']) {
  process.on(signal, () => {
    // Ctrl+C reaches the application from the terminal too, and during its start a second SIGINT would
    // kill it. On Windows every `kill` does.
    if (process.platform !== 'win32') child.kill('SIGTERM')
  })
}

const child = startApplication(shell, application, { env, stdio: 'inherit' })
child.on('error', (error) => fail(`Failed to start Vell-Corvane: ${error.message}`))

process.exit(await ended(child))
