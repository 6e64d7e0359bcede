import { readdirSync, readFileSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { expect, test } from 'vitest'

/** The linter sees circles of modules and imports that go up, but no circles of whole folders. */
test('features may import each other, but never in a circle', () => {
  const folders = readdirSync(import.meta.dirname, { withFileTypes: true })
  const features = folders.filter((entry) => entry.isDirectory()).map(({ name }) => name)
  const imports = new Map(features.map((name) => [name, importedBy(name, features)]))
  expect(imports.get('home')).toContain('sessions')

  // Whoever imports none that is left can't be part of a circle.
  for (const _ of features) {
    for (const [name, others] of imports) {
      if (!others.some((other) => imports.has(other))) imports.delete(name)
    }
  }
  expect(Object.fromEntries(imports)).toEqual({})
})

function importedBy(feature: string, features: string[]): string[] {
  const folder = join(import.meta.dirname, feature)
  const found = readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.tsx?$/.test(file) && !file.includes('.test.'))
    .flatMap((file) => {
      const text = readFileSync(join(folder, file), 'utf8')
      return [...text.matchAll(/(?:from|import\(?) ?'(\.[^']+)'/g)].map(
        ([, path]) => relative(import.meta.dirname, join(folder, file, '..', path!)).split(sep)[0]!,
      )
    })
  return features.filter((name) => name !== feature && found.includes(name))
}
