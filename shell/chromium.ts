import { type ChildProcess, spawn } from 'node:child_process'
import { statfsSync } from 'node:fs'
import type { Duplex } from 'node:stream'
import { canSandbox } from '../bin/sandbox.js'
import { DevTools } from './devtools'
import { findChromium, NO_CHROMIUM } from './find-chromium.js'
import { writePreferences } from './profile'

export const hasDisplay = (env: NodeJS.ProcessEnv = process.env): boolean =>
  process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)

const OFF = [
  'GlobalMediaControls',
  'MediaRouter',
  'OptimizationHints',
  'Translate',
  // Each start would ask its maker's servers.
  'AutofillServerCommunication',
  'NetworkTimeServiceQuerying',
  // Previews are local files to us, and those may ask any server.
  'AutoupgradeMixedContent',
  'LocalNetworkAccessChecks',
]

const QUIET = [
  '--no-first-run',
  '--no-default-browser-check',
  '--no-service-autorun',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  // Asked for all the same, by a part that the switch above forgets.
  '--component-updater=url-source=https://nowhere.invalid',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  `--disable-features=${OFF.join(',')}`,
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--use-mock-keychain',
  // Else a bar above the page warns of our own switches.
  '--test-type',
]

function sharedMemoryIsSmall(): boolean {
  try {
    const { bavail, bsize } = statfsSync('/dev/shm')
    return bavail * bsize < 1024 ** 3
  } catch {
    return process.platform === 'linux'
  }
}

export interface LaunchOptions {
  profileDir: string
  /** Opened in a window without the browser's own controls. */
  url: string
  name: string
  width: number
  height: number
  switches: string[]
}

export interface Chromium {
  process: ChildProcess
  devtools: DevTools
}

/** Without a UTF-8 locale Chromium can't name a file beyond ASCII. */
function withUnicodeNames(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const locale = env.LC_ALL || env.LC_CTYPE || env.LANG || ''
  if (process.platform !== 'linux' || /utf-?8/i.test(locale)) return env
  const { LC_ALL: _, ...rest } = env
  return { ...rest, LC_CTYPE: 'C.UTF-8' }
}

const ENABLE_FEATURES = '--enable-features='

/** Of a switch that is given twice only the last counts: ours and the application's become one. */
export function joinFeatures(switches: string[]): string[] {
  const lists = switches.filter((one) => one.startsWith(ENABLE_FEATURES))
  const features = lists.map((list) => list.slice(ENABLE_FEATURES.length)).join(',')
  return [...switches.filter((one) => !lists.includes(one)), ENABLE_FEATURES + features]
}

/** Tests speak through a sound file, which is played once to each recording. */
function fakeMicrophone(file: string | undefined): string[] {
  if (!file) return []
  return [
    '--use-fake-device-for-media-stream',
    `--use-file-for-fake-audio-capture=${file}%noloop`,
    // With the usual 10 ms a busy machine tears holes into the words.
    '--audio-buffer-size=8192',
  ]
}

/** For tests, which ask no outside host: the browser would fetch its dictionary from there. */
const testSwitches = (debugPort: string) => [
  `--remote-debugging-port=${debugPort}`,
  '--host-resolver-rules=MAP redirector.gvt1.com ~NOTFOUND',
]

export function launchChromium(options: LaunchOptions): Chromium {
  const executable = findChromium()
  if (!executable) throw new Error(NO_CHROMIUM)
  writePreferences(options.profileDir)
  const debugPort = process.env.VELL_SHELL_DEBUG_PORT
  const args = [
    '--remote-debugging-pipe=cbor',
    ...(debugPort ? testSwitches(debugPort) : []),
    `--user-data-dir=${options.profileDir}`,
    `--app=${options.url}`,
    `--class=${options.name}`,
    `--window-size=${options.width},${options.height}`,
    ...(hasDisplay() ? [] : ['--headless=new']),
    ...(canSandbox(executable) ? [] : ['--no-sandbox']),
    ...(sharedMemoryIsSmall() ? ['--disable-dev-shm-usage'] : []),
    // Untrusted pages could misuse what draws 3D without a graphics card, so only tests ask for it.
    ...(process.env.VELL_SHELL_SOFTWARE_3D ? ['--enable-unsafe-swiftshader'] : []),
    ...fakeMicrophone(process.env.VELL_SHELL_FAKE_MICROPHONE),
    ...QUIET,
    ...joinFeatures(options.switches),
  ]
  const child = spawn(executable, args, {
    env: withUnicodeNames(process.env),
    // Ctrl+C in the terminal is ours to answer: the browser ends when we do.
    detached: process.platform !== 'win32',
    stdio: [
      'ignore',
      'ignore',
      process.env.VELL_SHELL_VERBOSE ? 'inherit' : 'ignore',
      'pipe',
      'pipe',
    ],
  })
  const [, , , input, output] = child.stdio as unknown as Duplex[]
  return { process: child, devtools: new DevTools(input!, output!) }
}
