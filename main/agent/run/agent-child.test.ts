import { spawn } from 'node:child_process'
import { expect, test } from 'vitest'
import { followChild } from './agent-child'

test('a character that arrives in two parts on the standard error stays whole', async () => {
  // The second part is written only once the first has arrived.
  const child = spawn('sh', ['-c', `printf '\\320' >&2; read go; printf '\\277\\320' >&2`])
  const texts: string[] = []
  child.stderr.once('data', () => child.stdin.write('go\n'))
  await new Promise<void>((resolve) => {
    followChild(child, {
      onOutput: () => {},
      onOutputEnd: () => {},
      onErrorText: (text) => texts.push(text),
      onSpawnError: () => {},
      onExit: () => resolve(),
    })
  })
  expect(texts).toEqual(['п', '\ufffd'])
})
