import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { PRACTICE_SWITCHES } from '../root'
import { startPracticeSite } from './site'

test('a program started on it reaches the practice hosts, and hands nothing on', async () => {
  const site = await startPracticeSite()
  onTestFinished(site.close)
  const script = `
    const response = await fetch('https://themes.vell-corvane.example/index.json')
    const { NODE_OPTIONS = null, VELL_PRACTICE_SITE = null } = process.env
    console.log(JSON.stringify([(await response.json()).length > 1, NODE_OPTIONS, VELL_PRACTICE_SITE]))`
  const { stdout } = await promisify(execFile)(
    process.execPath,
    [...PRACTICE_SWITCHES, '--input-type=module', '-e', script],
    { env: { ...process.env, ...site.env } },
  )
  expect(JSON.parse(stdout)).toEqual([true, process.env.NODE_OPTIONS ?? null, null])
  expect(site.requests).toEqual(['https://themes.vell-corvane.example/index.json'])
})
