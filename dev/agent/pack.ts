import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { create } from 'tar'
import { agentLocales } from '../../locales/agent-locales'
import { bundleAgent, bundleForNode } from './build'
import { MODELS } from './models'

const SOURCES = fileURLToPath(new URL('../../resources/agent-extensions/', import.meta.url))
const EXTENSIONS = ['permissions', 'next-steps', 'ask-user', 'team', 'repo-set'].map(
  (name) => `vell-desktop-${name}.ts`,
)
const SCOPE = 'package/node_modules/@brannock'

function writeTree(root: string, files: Record<string, string>): void {
  for (const [name, content] of Object.entries(files)) {
    const path = join(root, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
  }
}

/** Writes the extensions that the application hands to its agents, with their texts beside them. */
export async function packAgentExtensions(resourcesFolder: string): Promise<void> {
  const files: Record<string, string> = {}
  for (const name of EXTENSIONS) files[name] = await bundleForNode(join(SOURCES, name), 'es')
  for (const { name, content } of agentLocales()) files[join('locales', name)] = content
  writeTree(resourcesFolder, files)
}

/** The module in which the application looks up the models that an agent knows by itself. */
function providerModule(): string {
  const models = MODELS.map(({ pace: _, ...model }) => ({ ...model, input: ['text', 'image'] }))
  return `const models = ${JSON.stringify(models, null, 2)}
export const getBuiltinProviders = () => [...new Set(models.map((model) => model.provider))]
export const getBuiltinModels = (provider) => models.filter((model) => model.provider === provider)
`
}

/** Writes the release folder `vell-agent`, from which the application installs the practice agent. */
export async function packAgentRelease(resourcesFolder: string): Promise<void> {
  const cli = await bundleAgent()
  const providers = providerModule()
  // The application replaces an installed copy only by another version.
  const content = createHash('sha256').update(cli).update(providers).digest('hex').slice(0, 10)
  const version = `0.1.0-practice.${content}`
  const manifest = (name: string, more: object = {}) =>
    `${JSON.stringify({ name: `@brannock/${name}`, version, private: true, ...more }, null, 2)}\n`

  const target = join(resourcesFolder, 'vell-agent')
  const tarball = `vell-agent-${version}.tgz`
  const staging = mkdtempSync(join(tmpdir(), 'vell-agent-'))
  rmSync(target, { recursive: true, force: true })
  mkdirSync(target, { recursive: true })
  try {
    writeTree(staging, {
      [`${SCOPE}/vell-coding-agent/dist/cli.js`]: cli,
      [`${SCOPE}/vell-coding-agent/package.json`]: manifest('vell-coding-agent'),
      [`${SCOPE}/vell-ai/dist/providers/all.js`]: providers,
      [`${SCOPE}/vell-ai/package.json`]: manifest('vell-ai', { type: 'module' }),
    })
    await create({ gzip: true, portable: true, cwd: staging, file: join(target, tarball) }, [
      'package',
    ])
  } finally {
    rmSync(staging, { recursive: true, force: true })
  }
  const sha256 = createHash('sha256')
    .update(readFileSync(join(target, tarball)))
    .digest('hex')
  writeTree(target, { 'bundle.json': `${JSON.stringify({ version, tarball, sha256 }, null, 2)}\n` })
}
