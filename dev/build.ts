import { cp, mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import react from '@vitejs/plugin-react'
import { build, type InlineConfig, mergeConfig, type Plugin } from 'vite'
import { buildAgent } from './agent/build'
import { packAgentResources } from './agent/pack'
import { CATALOGUE, CATALOGUES_CHUNK, lazyCatalogues } from './lazy-catalogues'
import { PRACTICE_AGENT, ROOT } from './root'
import { speechRuntime } from './speech-runtime'

/** Packages with a part that is not JavaScript stay where npm put them. */
const NATIVE = [/^@napi-rs\/keyring/, /^@lydell\/node-pty/]

const common: InlineConfig = {
  configFile: false,
  root: ROOT,
  logLevel: 'warn',
  plugins: [lazyCatalogues],
  build: { emptyOutDir: true, reportCompressedSize: false, chunkSizeWarningLimit: 10_000 },
}

const forNode = (entries: Record<string, string>, external: (string | RegExp)[]): InlineConfig =>
  mergeConfig(common, {
    ssr: { noExternal: true, external: [] },
    build: {
      ssr: true,
      target: 'node20',
      minify: false,
      rolldownOptions: {
        input: entries,
        external,
        output: { format: 'es', entryFileNames: '[name].js', chunkFileNames: '[name].js' },
      },
    },
  })

/** One classic script that needs nothing beside it. */
const script = (entry: string, name: string, format: 'cjs' | 'iife'): InlineConfig =>
  mergeConfig(common, {
    build: {
      target: 'chrome130',
      minify: false,
      lib: { entry: join(ROOT, entry), formats: [format], name, fileName: () => 'index.js' },
      rolldownOptions: { external: ['electron'] },
    },
  })

/** The browser asks for all files before it waits for the theme, and has the styles by the first text. */
const stylesFirst: Plugin = {
  name: 'styles-first',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler(html) {
      const find = (pattern: RegExp) => {
        const [found] = html.match(pattern) ?? []
        if (!found) throw new Error(`index.html has nothing like ${pattern}`)
        return found
      }
      const styles = find(/ *<link rel="stylesheet".*\r?\n/)
      const bootTheme = find(/ *<script src="[^"]*theme-boot.js".*\r?\n/)
      const end = find(/ *<\/head>/)
      return html
        .replace(styles, '')
        .replace(bootTheme, styles)
        .replace(end, bootTheme + end)
    },
  },
}

export const pageConfig: InlineConfig = mergeConfig(common, {
  root: join(ROOT, 'ui'),
  base: './',
  plugins: [react(), stylesFirst, speechRuntime],
  build: {
    target: 'chrome130',
    modulePreload: { polyfill: false },
    // The page takes no font from a data address.
    assetsInlineLimit: (file: string) => (/\.woff2?$/.test(file) ? false : undefined),
    // The browser reads several files at once, and half of what comes first is this.
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: [
            { name: 'react', test: /node_modules[\\/](react|react-dom|scheduler)[\\/]/ },
            { name: CATALOGUES_CHUNK, test: CATALOGUE },
          ],
        },
      },
    },
  },
  worker: { format: 'es' },
})

const parts = {
  main: forNode({ index: join(ROOT, 'main/app/entry.ts') }, ['electron', ...NATIVE]),
  bridge: script('bridge/index.ts', 'bridge', 'cjs'),
  ui: pageConfig,
  shell: forNode(
    { index: join(ROOT, 'shell/electron.ts'), run: join(ROOT, 'shell/run.ts') },
    NATIVE,
  ),
  'shell-page': script('shell/page/index.ts', 'shellPage', 'iife'),
  'shell-worker': script('shell/page/worker.ts', 'shellWorker', 'iife'),
}

type CodePart = keyof typeof parts
export type Part = CodePart | 'resources'

/**
 * Where Node finds the stand-in when the built main process imports `electron`. Electron itself
 * never looks there: the name is its own.
 */
const SHELL_FOLDER = join('node_modules', 'electron')

const folders: Record<CodePart, string> = {
  main: 'main',
  bridge: 'bridge',
  ui: 'ui',
  shell: SHELL_FOLDER,
  'shell-page': join(SHELL_FOLDER, 'page'),
  'shell-worker': join(SHELL_FOLDER, 'worker'),
}

async function buildPart(part: CodePart, dist: string): Promise<void> {
  const outDir = join(dist, folders[part])
  await build(mergeConfig(parts[part], { build: { outDir, emptyOutDir: part !== 'shell' } }))
  if (part !== 'shell') return
  const manifest = { name: 'electron', type: 'module', exports: './index.js' }
  await writeFile(join(outDir, 'package.json'), JSON.stringify(manifest))
}

async function buildResources(appDir: string): Promise<void> {
  const icons = join('resources', 'icons')
  await Promise.all([
    cp(join(ROOT, icons), join(appDir, icons), { recursive: true }),
    packAgentResources(join(appDir, 'resources')),
    buildAgent(join(appDir, PRACTICE_AGENT)),
  ])
}

/** Makes the application in a folder that holds nothing else. */
export async function buildApplication(
  appDir: string,
  wanted: Part[] = [...(Object.keys(parts) as CodePart[]), 'resources'],
): Promise<void> {
  const dist = join(appDir, 'dist')
  await mkdir(dist, { recursive: true })
  await cp(join(ROOT, 'package.json'), join(appDir, 'package.json'))
  await Promise.all(
    wanted.map((part) => (part === 'resources' ? buildResources(appDir) : buildPart(part, dist))),
  )
}

/** Builds all but the page, which the dev server brings, and again on every change. */
export async function watchApplication(appDir: string, onBuilt: () => void): Promise<void> {
  const watched = ['main', 'bridge'] as const
  await buildApplication(appDir, ['resources', 'shell', 'shell-page', 'shell-worker'])
  let missing: number = watched.length
  for (const part of watched) {
    const outDir = join(appDir, 'dist', folders[part])
    // The application may be starting from there when the next change comes.
    const building = { outDir, emptyOutDir: false, watch: {} }
    const watcher = await build(mergeConfig(parts[part], { build: building }))
    if (!('on' in watcher)) throw new Error('Nothing to watch')
    watcher.on('event', (event) => {
      if (event.code !== 'BUNDLE_END') return
      void event.result.close()
      missing = Math.max(0, missing - 1)
      if (missing === 0) onBuilt()
    })
  }
}

/** For a folder outside the checkout, whose packages the application needs. */
export async function buildElsewhere(appDir: string): Promise<void> {
  await buildApplication(appDir)
  await symlink(join(ROOT, 'node_modules'), join(appDir, 'node_modules'), 'junction')
}
