import { createHash } from 'node:crypto'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { create } from 'tar'
import { agentLocales } from '../../locales/agent-locales'
import { bundleAgent, bundleForNode, replaceFile } from './build'
import { BUILTIN_MODELS } from './models'

const SOURCES = fileURLToPath(new URL('../../resources/agent-extensions/src/', import.meta.url))
const EXTENSIONS = ['permissions', 'next-steps', 'ask-user', 'team', 'repo-set'].map(
  (name) => `vell-desktop-${name}.ts`,
)
const SCOPE = 'package/node_modules/@brannock'

/** Writes everything that has to do with agents into the resources folder of the application. */
export async function packAgentResources(resourcesFolder: string): Promise<void> {
  await packExtensions(join(resourcesFolder, 'agent-extensions'))
  await packRelease(join(resourcesFolder, 'vell-agent'))
  await packTeams(join(resourcesFolder, 'vell-agent-teams'))
}

/** Plain JavaScript under the name that agents look for is nothing to check for types. */
const asTypeScript = (code: string) => `// @ts-nocheck\n${code}`

/** The extensions that the application hands to its agents, with their texts beside them. */
async function packExtensions(folder: string): Promise<void> {
  for (const name of EXTENSIONS) {
    const code = await bundleForNode(join(SOURCES, name), 'es')
    replaceFile(join(folder, name), asTypeScript(code))
  }
  for (const { name, content } of agentLocales())
    replaceFile(join(folder, 'locales', name), content)
}

/** The module in which the application looks up the models that an agent knows by itself. */
function providerModule(): string {
  const models = BUILTIN_MODELS.map(({ pace: _, ...model }) => ({
    ...model,
    input: ['text', 'image'],
  }))
  return `const models = ${JSON.stringify(models, null, 2)}
export const getBuiltinProviders = () => [...new Set(models.map((model) => model.provider))]
export const getBuiltinModels = (provider) => models.filter((model) => model.provider === provider)
`
}

/** The release from which the application installs the practice agent where it finds no other. */
async function packRelease(folder: string): Promise<void> {
  const cli = await bundleAgent()
  const providers = providerModule()
  const version = practiceVersion(cli, providers)
  const manifest = (name: string, more: object = {}) =>
    `${JSON.stringify({ name: `@brannock/${name}`, version, private: true, ...more }, null, 2)}\n`

  const archive = await createArchive({
    [`${SCOPE}/vell-coding-agent/dist/cli.js`]: cli,
    [`${SCOPE}/vell-coding-agent/package.json`]: manifest('vell-coding-agent'),
    [`${SCOPE}/vell-ai/dist/providers/all.js`]: providers,
    [`${SCOPE}/vell-ai/package.json`]: manifest('vell-ai', { type: 'module' }),
  })
  writeBundle(folder, version, archive)
}

/** The package that makes teammates of practice agents. */
async function packTeams(folder: string): Promise<void> {
  const entry = fileURLToPath(new URL('./teams/index.ts', import.meta.url))
  const code = asTypeScript(await bundleForNode(entry, 'es'))
  const version = practiceVersion(code)
  const manifest = { name: '@lumbrack/vell-agent-teams', version, private: true, type: 'module' }
  const archive = await createArchive({
    'package/package.json': `${JSON.stringify(manifest, null, 2)}\n`,
    'package/extensions/teams/index.ts': code,
  })
  writeBundle(folder, version, archive)
}

/** The application replaces an installed copy only by another version. */
function practiceVersion(...contents: string[]): string {
  const hash = createHash('sha256')
  for (const content of contents) hash.update(content)
  return `0.1.0-practice.${hash.digest('hex').slice(0, 10)}`
}

function writeBundle(folder: string, version: string, archive: Buffer): void {
  const tarball = `${basename(folder)}-${version}.tgz`
  const sha256 = createHash('sha256').update(archive).digest('hex')
  replaceFile(join(folder, tarball), archive)
  const bundle = { version, tarball, sha256 }
  replaceFile(join(folder, 'bundle.json'), `${JSON.stringify(bundle, null, 2)}\n`)
  for (const name of readdirSync(folder)) {
    if (name.endsWith('.tgz') && name !== tarball) rmSync(join(folder, name), { force: true })
  }
}

/** The same files always give the same bytes, so that builds side by side agree on the digest. */
export async function createArchive(files: Record<string, string>): Promise<Buffer> {
  const staging = mkdtempSync(join(tmpdir(), 'vell-agent-'))
  try {
    for (const [name, content] of Object.entries(files)) replaceFile(join(staging, name), content)
    const names = Object.keys(files)
    const options = { gzip: true, portable: true, mtime: new Date(0), cwd: staging }
    const chunks: Buffer[] = []
    for await (const chunk of create(options, names)) chunks.push(chunk)
    return Buffer.concat(chunks)
  } finally {
    rmSync(staging, { recursive: true, force: true })
  }
}
