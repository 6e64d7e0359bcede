/*
 * Pins down the order in which `findNode` prefers one Node to another, with the application last,
 * and the lowest version that can run the agent. Each machine lists its files best first.
 */
import { expect, test } from 'vitest'
import { type Machine, machine } from '../testing'
import { findNode, nodeSatisfiesVell } from './node-runtime'

const APP = '/app/vell-corvane'

test.each<Machine>([
  {
    windows: false,
    env: { NODE: '/named/node', npm_node_execpath: '/npm/node' },
    files: [
      '/named/node',
      '/npm/node',
      '/usr/bin/node',
      '/usr/local/bin/node',
      '/opt/homebrew/bin/node',
      '/bin/node',
    ],
  },
  {
    windows: true,
    env: { LOCALAPPDATA: 'C:\\local', 'ProgramFiles(x86)': 'D:\\x86' },
    files: [
      'C:\\local\\vell-node\\current\\node.exe',
      'C:\\local\\vell-node\\node.exe',
      'C:\\Program Files\\nodejs\\node.exe',
      'D:\\x86\\nodejs\\node.exe',
      'C:\\local\\fnm_multishells\\node.exe',
      'C:\\bin\\node.exe',
    ],
  },
])('an installed Node comes before the application (Windows: $windows)', async (on) => {
  // Search number `index` lacks the first `index` files, so each must answer the next best one.
  // The last has no files left and must fall back to `APP`.
  const searches = [...on.files, APP].map((_, index) => {
    const { probes } = machine({ ...on, files: on.files.slice(index) })
    return findNode(probes, APP)
  })
  expect(await Promise.all(searches)).toEqual([...on.files, APP])
})

// A pre-release of the minimum version counts as older than it.
test.each([
  ['22.19.0', true],
  ['24.0.0', true],
  ['22.19.0-rc.1', false],
  ['20.20.0', false],
  [undefined, false],
])('a runtime of version %s runs the agent: %s', (version, expected) => {
  expect(nodeSatisfiesVell(version)).toBe(expected)
})
