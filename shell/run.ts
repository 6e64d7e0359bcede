import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { app } from './app'

// `node run.js [--require FILE] APP [ARGUMENTS]` does what `electron` does with these arguments.
if (process.argv[2] === '--require') {
  const [, file = ''] = process.argv.splice(2, 2)
  createRequire(import.meta.url)(resolve(file))
}
const appPath = resolve(process.argv[2] ?? '.')
const { main = 'index.js' } = JSON.parse(readFileSync(join(appPath, 'package.json'), 'utf8'))
process.argv.splice(1, 1)
app.setAppPath(appPath)
// Whoever started us with a channel takes us along.
process.channel?.unref()
process.once('disconnect', () => app.quit())
if (process.connected === false) process.exit()
await import(pathToFileURL(join(appPath, main)).href)
app.start()
