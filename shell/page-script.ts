import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { fetchableSchemes } from './protocol'

const built = (name: string) =>
  readFileSync(fileURLToPath(new URL(`./${name}/index.js`, import.meta.url)), 'utf8')

/** What runs in the window before the page's own code: our half, then the application's bridge. */
export function pageScript(preload?: string): string {
  const bridge = preload ? readFileSync(preload, 'utf8') : ''
  // Frames inside the page get neither.
  return `if (window === window.top) { ${built('page')}
;shellPage.serveSchemes(${JSON.stringify(fetchableSchemes())})
;shellPage.runPreload(function (require, module, exports, process) { ${bridge}
}, ${JSON.stringify(process.platform)}) }`
}

/** The same for the page's workers, which have no bridge. */
export const workerScript = (): string =>
  `${built('worker')};shellWorker.serveSchemes(${JSON.stringify(fetchableSchemes())})`
