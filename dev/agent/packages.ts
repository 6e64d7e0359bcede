import { spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { escapeCmdSpawn, toSpawnCommand } from '../../main/agent/process/cmd-quoting'
import { agentHome, type Engine } from './session-folder'

interface Json {
  [key: string]: unknown
}

interface Source {
  name: string
  version: string
  features: string[] | null
}

const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((one) => typeof one === 'string') : []

/** A damaged file fails: it would otherwise be written anew without what it held. */
function readJson(path: string): Json {
  try {
    return JSON.parse(readFileSync(path, 'utf8'))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    throw new Error(`${path} can't be read: ${error}`)
  }
}

function writeJson(path: string, value: Json): void {
  const temporary = `${path}.${process.pid}.tmp`
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(temporary, `${JSON.stringify(value, null, 2)}\n`)
  renameSync(temporary, path)
}

function npm(folder: string, ...args: string[]): void {
  mkdirSync(folder, { recursive: true })
  const registry = process.env.VELL_DESKTOP_NPM_REGISTRY
  const options = ['--prefix', folder, '--no-audit', '--no-fund', '--ignore-scripts']
  if (registry) options.push('--registry', registry, '--noproxy', '127.0.0.1')
  // On Windows npm is a .cmd file, which only cmd.exe starts.
  const viaCmd = process.platform === 'win32'
  const command = toSpawnCommand(viaCmd, escapeCmdSpawn(viaCmd, 'npm', [...args, ...options]))
  const { status, error } = spawnSync(command.file, command.args, {
    stdio: 'inherit',
    windowsVerbatimArguments: command.windowsVerbatimArguments,
  })
  if (error) throw error
  if (status !== 0) throw new Error(`npm ${args.join(' ')} failed`)
}

const NPM_ONLY = 'The practice agent takes packages from npm only, such as npm:NAME'

function readSource(text: string): Source {
  const pattern = /^(?:npm:)?((?:@[^@/[]+\/)?[^@/:[]+)(?:@([^[]+))?(?:\[(.*)\])?$/
  const [, name, version = '', features] = pattern.exec(text) ?? []
  if (!name) throw new Error(NPM_ONLY)
  return { name, version, features: features?.split(',').filter(Boolean) ?? null }
}

const specOf = ({ name, version }: Source) => `${name}@${version || 'latest'}`

const vellSettings = () => join(agentHome('vell'), 'settings.json')
const vellPackages = () => join(agentHome('vell'), 'npm')
const qorPlugins = () => join(agentHome('qor'), '..', 'plugins')
const qorState = () => join(qorPlugins(), 'state.json')

/** Nothing for an entry of the settings that doesn't come from npm. */
function npmSource(entry: unknown): Source[] {
  const text = typeof entry === 'object' ? (entry as Json | null)?.source : entry
  return typeof text === 'string' && text.startsWith('npm:') ? [readSource(text)] : []
}

const listIn = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

function changeVellPackages([command, source]: string[]): void {
  const settings = readJson(vellSettings())
  const entries = listIn(settings.packages)
  const save = (packages: unknown[]) => writeJson(vellSettings(), { ...settings, packages })
  if (command === 'update' && !source) {
    const specs = entries.flatMap(npmSource).map(specOf)
    if (specs.length > 0) npm(vellPackages(), 'install', ...specs)
    return
  }
  if (!source?.startsWith('npm:')) throw new Error(NPM_ONLY)
  const wanted = readSource(source)
  const others = entries.filter((entry) => npmSource(entry)[0]?.name !== wanted.name)
  if (command === 'install') {
    npm(vellPackages(), 'install', specOf(wanted))
    save([...others, source])
  } else if (others.length === entries.length) throw new Error(`${source} is not installed`)
  else if (command === 'update') npm(vellPackages(), 'install', specOf(wanted))
  else {
    npm(vellPackages(), 'uninstall', wanted.name)
    save(others)
  }
}

function qorPluginRows() {
  const { dependencies = {} } = readJson(join(qorPlugins(), 'package.json'))
  const { disabled, features = {} } = readJson(qorState())
  return Object.keys(dependencies as Json).map((name) => {
    const path = join(qorPlugins(), 'node_modules', name)
    const enabledFeatures = (features as Json)[name] ?? null
    const { version } = readJson(join(path, 'package.json'))
    return { name, version, path, enabled: !textsIn(disabled).includes(name), enabledFeatures }
  })
}

function changeQorPlugins(words: string[]): void {
  const [command, source = ''] = words[0] === 'plugin' ? words.slice(1) : words
  if (command === 'list') {
    console.log(JSON.stringify({ npm: qorPluginRows() }, null, 2))
    return
  }
  if (command === 'upgrade') {
    if (source) throw new Error(`${source} comes from no marketplace`)
    console.log('No plugin comes from a marketplace.')
    return
  }
  const { name, version, features } = readSource(source)
  const state = readJson(qorState())
  const disabled = textsIn(state.disabled).filter((one) => one !== name)
  if (command === 'install') {
    npm(qorPlugins(), 'install', specOf({ name, version, features }))
    writeJson(qorState(), { disabled, features: { ...(state.features as Json), [name]: features } })
  } else if (!qorPluginRows().some((row) => row.name === name)) {
    throw new Error(`${name} is not installed`)
  } else if (command === 'disable')
    writeJson(qorState(), { ...state, disabled: [...disabled, name] })
  else {
    npm(qorPlugins(), 'uninstall', name)
    writeJson(qorState(), { ...state, disabled })
  }
}

const COMMANDS: Record<Engine, string[]> = {
  vell: ['install', 'remove', 'update'],
  qor: ['install', 'plugin list', 'plugin uninstall', 'plugin upgrade', 'plugin disable'],
}

/** Does what the command line says, with the real npm; its own words are all that is printed. */
export function managePackages(engine: Engine, words: string[]): void {
  const known = COMMANDS[engine].some((command) => `${words.join(' ')} `.startsWith(`${command} `))
  if (!known) throw new Error(`Unknown command. There are: ${COMMANDS[engine].join(', ')}`)
  if (engine === 'qor') changeQorPlugins(words)
  else changeVellPackages(words)
}

/** The folders of all installed packages that are in use. */
export function packageFolders(engine: Engine): string[] {
  try {
    if (engine === 'qor') {
      return qorPluginRows().flatMap(({ path, enabled }) => (enabled ? path : []))
    }
    const sources = listIn(readJson(vellSettings()).packages).flatMap(npmSource)
    return sources.map(({ name }) => join(vellPackages(), 'node_modules', name))
  } catch {
    return []
  }
}
