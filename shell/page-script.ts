import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

/** What runs in the window before the page's own code: our half, then the application's bridge. */
export function pageScript(preload?: string): string {
  const runtime = readFileSync(fileURLToPath(new URL('./page/index.js', import.meta.url)), 'utf8')
  const bridge = preload ? readFileSync(preload, 'utf8') : ''
  // Frames inside the page get neither.
  return `if (window === window.top) { ${runtime}
;shellPage.runPreload(function (require, module, exports, process) { ${bridge}
}, ${JSON.stringify(process.platform)}) }`
}
