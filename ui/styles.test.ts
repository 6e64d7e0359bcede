import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { SYNTAX_KEYS } from '../shared/themes/tokens'

/** A browser passes over what it doesn't know, so a mistyped colour is simply missing. */
test('every variable of a style has a value', () => {
  const text = readdirSync(import.meta.dirname, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.(css|tsx?)$/.test(file) && !file.includes('.test.'))
    .map((file) => readFileSync(join(import.meta.dirname, file), 'utf8'))
    .join('\n')
  const namesIn = (pattern: RegExp) => new Set([...text.matchAll(pattern)].map(([, name]) => name!))
  // Code sets some, by their quoted names.
  const given = namesIn(/(--[\w-]+)['"]?(?::|\]|,)/g)
  for (const key of SYNTAX_KEYS) given.add(`--own-${key}`)
  const used = namesIn(/var\((--[\w-]+)\)/g)
  expect(used).toContain('--color-app')
  expect([...used].filter((name) => !given.has(name))).toEqual([])
})
