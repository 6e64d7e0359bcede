import { expect, test, vi } from 'vitest'
import {
  commandDisplayName,
  filterCommands,
  groupCommands,
  guiCommandFor,
  invocationToken,
  isSlashCommandToken,
  MATCH_RANK,
  matchRank,
  withGuiCommands,
} from './catalogue'

const command = (source: string, name: string, description = '') => ({ source, name, description })
const gui = (name: string) => ({ name, description: '', run: vi.fn() })

const REVIEW = command('skill', 'skill:review', 'Reads a change')
const FIX = command('prompt', 'fix')
const MODEL = command('builtin', 'model', 'Choose the model')
const TOOL = command('mcp', 'browse')

test.each([
  [MODEL, 'model', 'exactCommand'],
  [MODEL, 'mod', 'commandPrefix'],
  [MODEL, 'ode', 'commandName'],
  [MODEL, 'choose', 'commandDescription'],
  [REVIEW, 'review', 'skillName'],
  [REVIEW, 'skill:rev', 'skillNameContains'],
  [REVIEW, 'change', 'skillDescription'],
] as const)('%o fits "%s" as %s', (entry, query, rank) => {
  expect(matchRank(entry, query)).toBe(MATCH_RANK[rank])
})

test('without a query every command comes in its group', () => {
  const all = [TOOL, MODEL, FIX, REVIEW]
  const { grouped, flat } = groupCommands(filterCommands(all, '/'))
  expect(grouped.map(({ label }) => label)).toEqual(['Skills', 'Prompts', 'Commands', 'Other'])
  expect(flat).toEqual([REVIEW, FIX, MODEL, TOOL])
})

test('the group of the best match comes first and keeps its commands together', () => {
  const review = command('builtin', 'rev')
  const preview = command('builtin', 'preview')
  const ranked = filterCommands([preview, REVIEW, review, FIX], '/REV')
  expect(ranked).toEqual([review, REVIEW, preview])
  expect(groupCommands(ranked).flat).toEqual([review, preview, REVIEW])
})

test('ours replaces a built-in command of the agent, but no other of that name', () => {
  const compact = gui('compact')
  const other = command('extension', 'compact')
  const merged = withGuiCommands([command('builtin', 'compact', 'old'), other], [compact])
  expect(merged).toEqual([other, command('builtin', 'compact')])
  expect(merged.map((entry) => guiCommandFor(entry, [compact]))).toEqual([undefined, compact])
})

test('a command is shown by its name and called by its text', () => {
  expect([REVIEW, FIX, MODEL].map(commandDisplayName)).toEqual(['review', 'fix', '/model'])
  expect(invocationToken(REVIEW.name, REVIEW.source)).toBe('/skill:review ')
  expect(invocationToken(FIX.name, FIX.source)).toBe('/fix ')
  expect(['/', '/fix', '/fix ', ' /fix', 'fix'].filter(isSlashCommandToken)).toEqual(['/', '/fix'])
})
