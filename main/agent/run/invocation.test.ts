import { expect, test } from 'vitest'
import type { VellStartOptions } from '../../../shared/types/agent'
import { buildVellArgs, buildVellInvocation } from './invocation'

const cases: [VellStartOptions, string[]][] = [
  [{ provider: 'p', model: 'm', sessionPath: '' }, ['--provider', 'p', '--model', 'm']],
  [{ defaultThinkingLevel: 'high' }, ['--thinking', 'high']],
  [{ defaultThinkingLevel: 'high', sessionPath: 's' }, ['--session', 's']],
  [{ defaultThinkingLevel: 'high', continueSession: true }, ['--continue']],
  [
    { defaultThinkingLevel: 'high', continueSession: true, noSession: true },
    ['--no-session', '--thinking', 'high'],
  ],
  [{ defaultThinkingLevel: 'high', args: ['--thinking=low'] }, ['--thinking=low']],
  [
    { forkSessionPath: 'f', sessionPath: 's', continueSession: true, args: ['-e', 'x'] },
    ['--fork', 'f', '-e', 'x'],
  ],
]
test.each(cases)('%j', (options, expected) => {
  expect(buildVellArgs(options)).toEqual(['--mode', 'rpc', ...expected])
})

test('a script runs through node, a launcher by itself', () => {
  const cli = { script: '/a b/cli.js', node: '/node', useNode: true, needsShell: false }
  expect(buildVellInvocation(cli, ['x y'])).toEqual({ file: '/node', args: ['/a b/cli.js', 'x y'] })
  const shim = { ...cli, script: 'C:\\a b\\vell.cmd', useNode: false, needsShell: true }
  expect(buildVellInvocation(shim, ['x y'])).toEqual({
    file: '"C:\\a b\\vell.cmd"',
    args: ['"x y"'],
  })
})
