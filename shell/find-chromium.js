import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
]

/** @type {Partial<Record<NodeJS.Platform, string[]>>} */
const APPLICATIONS = {
  // Debian's `chromium` is a script around this; going past it saves a fifth of a second.
  linux: ['/usr/lib/chromium/chromium'],
  darwin: [
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  ],
  win32: [
    join(
      process.env.PROGRAMFILES ?? 'C:\\Program Files',
      'Google\\Chrome\\Application\\chrome.exe',
    ),
    join(
      process.env['PROGRAMFILES(X86)'] ?? 'C:\\Program Files (x86)',
      'Microsoft\\Edge\\Application\\msedge.exe',
    ),
  ],
}

export const NO_CHROMIUM = 'No Chromium found. Install it, or name it in CHROMIUM_PATH.'

const searchPath = () => (process.env.PATH ?? '').split(delimiter).filter(Boolean)

/** @param {string} path */
function isExecutable(path) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** @param {string} name */
export const findOnPath = (name) =>
  searchPath()
    .map((folder) => join(folder, name))
    .find(isExecutable)

/** Plain JavaScript, since the setup asks too, before anything is installed. */
export function findChromium() {
  if (process.env.CHROMIUM_PATH) return process.env.CHROMIUM_PATH
  const known = APPLICATIONS[process.platform] ?? []
  return known.find(isExecutable) ?? NAMES.map(findOnPath).find(Boolean)
}
