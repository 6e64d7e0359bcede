import { expect, test } from 'vitest'
import {
  extractPackageName,
  extractVersion,
  isValidPackageSpec,
  qorRegistryQuery,
  vellRegistryQuery,
} from './sources'

test.each([
  ['a'.repeat(200), true],
  ['a'.repeat(201), false],
  ['npm:@scope/tool@beta', true],
  ['git:github.com/user/repo', true],
  ['', false],
  ['-g', false],
  ['two words', false],
  ['tool;rm', false],
  ['tool\n', false],
])('the source %j is taken: %s', (spec, expected) => {
  expect(isValidPackageSpec(spec)).toBe(expected)
})

test.each([
  ['npm:tool', 'tool', null],
  ['npm:tool@next', 'tool', 'next'],
  ['npm:@scope/tool', '@scope/tool', null],
  ['npm:@scope/tool@beta', '@scope/tool', 'beta'],
  ['git:github.com/owner/repo@v2', 'owner/repo', 'v2'],
  ['https://github.com/owner/repo/tree/main', 'owner/repo', null],
  ['git:notgithub.com/owner/repo', 'repo', null],
  ['./local/folder', 'folder', null],
  ['', '', null],
])('the source %j is of %j in version %j', (source, name, version) => {
  expect([extractPackageName(source), extractVersion(source)]).toEqual([name, version])
})

test.each([
  ['npm:tool', ['tool', 'latest']],
  ['npm:tool@latest', ['tool', 'latest']],
  ['npm:@s/p@next', ['@s/p', 'next']],
  ['npm:tool@2', null],
  ['npm:tool@^2.0.0', null],
  ['npm:', null],
  ['tool', null],
  ['npm:../../secret', null],
  ['npm:@../x/..', null],
  ['npm:..', null],
  ['npm:tool?x=1', null],
])('the registry is asked about %j: %j', (source, expected) => {
  const query = vellRegistryQuery(source)
  expect(query && [query.name, query.tag]).toEqual(expected)
})

test.each([
  ['^2.0.1', ['plug', 'latest', '']],
  ['~2.0', ['plug', 'latest', '']],
  ['*', ['plug', 'latest', '']],
  ['next', ['plug', 'next', '']],
  ['npm:@s/p@beta', ['@s/p', 'beta', 'npm:']],
  ['2.0.1', null],
  ['>=2', null],
  ['file:../plug', null],
  [undefined, null],
])('a plugin installed as %j is asked for as %j', (spec, expected) => {
  const query = qorRegistryQuery('plug', spec)
  expect(query && [query.name, query.tag, query.specPrefix]).toEqual(expected)
})
