import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { vellAgent } from '../../dev/agent/testing'
import { request } from '../../test/requests'
import { setVellExecutableOverride } from '../agent/find/cli'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import { parseCatalogDump } from './catalog-dump'
import { parseModelListOutput } from './configured-models'
import { registerModelsConfigHandlers } from './models'
import { parseModelsFile, readModelsConfigFile } from './models-file'
import { classifyProviderKey } from './provider-keys'

const home = mkdtempSync(join(tmpdir(), 'models-'))
const script = join(home, 'lib', 'agent', 'dist', 'cli.js')
const catalogModule = join(home, 'lib/node_modules/@brannock/vell-ai/dist/providers/all.js')

function put(path: string, text: string): string {
  const file = join(home, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
  return file
}

beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  vi.stubEnv('HOME', home)
  mkdirSync(dirname(script), { recursive: true })
  copyFileSync(await vellAgent(), script)
  setVellExecutableOverride(script, 'vell')
  const workspaceManager = { getActiveVellManager: () => null, getActiveWorkspace: () => null }
  registerModelsConfigHandlers({
    workspaceManager: workspaceManager as unknown as WorkspaceManager,
  })
})
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

test.each([
  ['provider  model\nopenai  gpt-x\nopenai  gpt-x\nlocal  m 1\na b', ['openai/gpt-x', 'local/m 1']],
  ['[{"provider":" p ","id":"m"},{"provider":"p"}]', ['p/m']],
  ['{"models":[{"provider":"p","id":"m"}]}', ['p/m']],
  ['{}', []],
  ['', []],
])('the agent lists its models as %j', (output, expected) => {
  const models = parseModelListOutput(output)
  expect(models.map(({ provider, id }) => `${provider}/${id}`)).toEqual(expected)
})

test('a catalogue is put in order and rid of what can not be used', () => {
  const models = [{ id: ' x ', name: ' ', maxTokens: -1 }, { id: 'x' }, { name: 'none' }]
  const providers = [{ id: 'b', models }, { id: 'a' }, { id: 'b' }, null]
  expect(parseCatalogDump(JSON.stringify({ generatedAt: 'now', providers }))).toEqual({
    generatedAt: null,
    providers: [
      { id: 'a', models: [] },
      {
        id: 'b',
        models: [
          {
            id: 'x',
            name: 'x',
            contextWindow: null,
            maxTokens: null,
            reasoning: false,
            images: false,
          },
        ],
      },
    ],
  })
  expect(parseCatalogDump('Loading\n{}')).toBeUndefined()
})

test("the agent's own catalogue tells which providers are ready", async () => {
  expect(await request('models:builtin-read')).toEqual({
    error: 'Could not find the built-in model catalog in the Vell installation.',
  })
  mkdirSync(dirname(catalogModule), { recursive: true })
  writeFileSync(join(dirname(catalogModule), 'package.json'), '{"type":"module"}')
  writeFileSync(catalogModule, 'throw new Error("broken")')
  expect(await request('models:builtin-read')).toMatchObject({
    error: expect.stringMatching(/^Could not read the built-in model catalog: .*broken/s),
  })
  writeFileSync(
    catalogModule,
    `export const getBuiltinProviders = () => ['practice', 'other']
    export const getBuiltinModels = async (id) => [{ id: id + '-1', input: ['image'], contextWindow: 9 }]`,
  )
  const model = { maxTokens: null, reasoning: false, images: true, contextWindow: 9 }
  expect(await request('models:builtin-read')).toEqual({
    engine: 'vell',
    catalogGeneratedAt: null,
    providers: [
      { id: 'other', ready: false, models: [{ id: 'other-1', name: 'other-1', ...model }] },
      { id: 'practice', ready: true, models: [{ id: 'practice-1', name: 'practice-1', ...model }] },
    ],
  })
})

test('the catalogue is read again only when that is asked for', async () => {
  const log = join(home, 'starts')
  const note = `require('node:fs').appendFileSync(${JSON.stringify(log)}, process.argv.at(-1) + '\\n');`
  vi.stubEnv('NODE_OPTIONS', `--require=${put('note.cjs', note)}`)
  const starts = () => (existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : [])
  await request('models:builtin-read')
  expect(starts()).toEqual([])
  await request('models:builtin-read', true)
  expect(starts()).toEqual([catalogModule, '--list-models'])
  vi.stubEnv('NODE_OPTIONS', undefined)
})

test('the models file is the one that is there, as it was when the editing began', async () => {
  const nothing = { providers: {} }
  const config = { providers: { local: { apiKey: 'secret' } } }
  expect(await request('models:write', config, 'other' as 'qor', nothing)).toMatchObject({
    success: false,
  })
  expect(await request('models:write', { providers: [] } as never, 'qor', nothing)).toEqual({
    success: false,
    error: 'Invalid models config',
  })
  expect(await readModelsConfigFile('qor')).toMatchObject({
    config: { providers: {} },
    location: { name: 'models.yml' },
  })

  const json = put('.qor/agent/models.json', '')
  expect(await readModelsConfigFile('qor')).toMatchObject({
    failure: { kind: 'invalid-syntax', format: 'json' },
  })
  expect(await request('models:write', config, 'qor', nothing)).toMatchObject({ isOutdated: true })
  expect(readFileSync(json, 'utf8')).toBe('')
  writeFileSync(json, JSON.stringify(nothing))
  expect(await request('models:write', config, 'qor', nothing)).toEqual({ success: true })
  expect(readFileSync(json, 'utf8')).toBe(`${JSON.stringify(config, null, 2)}\n`)
  expect(await request('models:write', nothing, 'qor', nothing)).toMatchObject({ isOutdated: true })

  const yaml = put('.qor/agent/models.yaml', 'providers: []')
  expect(await readModelsConfigFile('qor')).toMatchObject({
    failure: { kind: 'missing-providers' },
    raw: 'providers: []',
  })
  writeFileSync(yaml, 'providers:')
  expect(await request('models:write', config, 'qor', nothing)).toEqual({ success: true })
  expect(parseModelsFile(readFileSync(yaml, 'utf8'), 'yaml')).toEqual(config)
})

test('a saved file keeps its mode and its tags, and no warning quotes it', async () => {
  const warn = vi.spyOn(process, 'emitWarning')
  const text = 'providers:\n  a:\n    apiKey: !pass show x\n'
  const file = put('.qor/agent/models.yml', text)
  chmodSync(file, 0o666)
  const a = { apiKey: 'show x' }
  const config = { providers: { a: { ...a, api: 'x' } } }
  expect(await request('models:write', config, 'qor', { providers: { a } })).toEqual({
    success: true,
  })
  expect(readFileSync(file, 'utf8')).toBe(`${text}    api: x\n`)
  expect(statSync(file).mode & 0o777).toBe(0o666)
  expect(warn).not.toHaveBeenCalled()
})

test.each([
  ['$OPENAI_KEY', { keyState: 'env-set', envVar: 'OPENAI_KEY' }],
  ['$EMPTY', { keyState: 'env-missing', envVar: 'EMPTY' }],
  ['$2b$10$secret', { keyState: 'literal' }],
  [' $OPENAI_KEY', { keyState: 'literal' }],
  ['!get-key openai', { keyState: 'shell' }],
  ['  ', { keyState: 'none' }],
  [7, { keyState: 'none' }],
])('the key %j is told as %j', (apiKey, state) => {
  expect(classifyProviderKey(apiKey, { OPENAI_KEY: 'x', EMPTY: '' })).toEqual(state)
})
