import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { app } from './app'

// `node run.js APP [ARGUMENTS]` does what `electron APP [ARGUMENTS]` does.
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
