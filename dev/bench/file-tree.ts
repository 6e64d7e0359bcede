import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buildIfChanged } from '../fresh-build'
import { createHome, launch } from '../launch'
import { ROOT } from '../root'
import { atMost, type Figure, toKnow } from './support/figures'

const FILES = 20_000

export default async function measureFileTree(): Promise<Figure[]> {
  await buildIfChanged()
  const home = createHome()
  const folder = join(home, 'large')
  mkdirSync(folder)
  for (let index = 0; index < FILES; index++) writeFileSync(join(folder, `file-${index}.txt`), '')
  const settings = { openToHomeOnLaunch: false }
  const app = await launch({ appDir: ROOT, home, folder, settings })
  try {
    const { page } = app
    // The name helper of the tool that compiles these files.
    await page.evaluate('globalThis.__name = (named) => named')
    const start = performance.now()
    await page.getByRole('button', { name: 'File tree', exact: true }).click()
    await page.getByRole('treeitem').first().waitFor()
    const opened = performance.now() - start
    const { most, redrawn } = await page.evaluate(async () => {
      const tree = document.querySelector('[role="tree"]')!
      const frame = () => new Promise(requestAnimationFrame)
      const count = () => tree.querySelectorAll('[role="treeitem"]').length
      let most = count()
      for (let step = 0; step <= 200; step++) {
        tree.scrollTop = (tree.scrollHeight * step) / 200
        await frame()
        most = Math.max(most, count())
      }
      // What a reload touches that finds everything as it was.
      let redrawn = 0
      const watcher = new MutationObserver((changes) => {
        redrawn += changes.length
      })
      watcher.observe(tree, { subtree: true, childList: true, attributes: true })
      window.dispatchEvent(new Event('focus'))
      await new Promise((resolve) => setTimeout(resolve, 3000))
      return { most, redrawn }
    })
    return [
      toKnow('ms until the first rows of 20,000 files', opened),
      atMost('rows drawn at most while they scroll past', most, 200),
      atMost('changes to the rows by a reload without news', redrawn, 0),
    ]
  } finally {
    await app.end()
  }
}
