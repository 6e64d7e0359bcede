/*
 * Checks that `teammatesIn` takes names from the roster alone, with a similar list of repositories
 * both before and after it.
 */
import { expect, test } from 'vitest'
import { teammatesIn } from './team'

test('only those on the roster get tasks', () => {
  const repositories = 'Work in these folders only:\n- shop (main repository): /code/shop'
  const roster = 'You lead a team, in roster order:\n- builder (Builder)\n- reviewer (Reviewer)'
  expect(teammatesIn(`${repositories}\n\n${roster}\n\n${repositories}`)).toEqual([
    'builder',
    'reviewer',
  ])
})
