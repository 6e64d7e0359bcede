import { expect, test } from 'vitest'
import type { GitStatusEntry } from '../../../../shared/types/files'
import type { GitConveyorStatus } from '../../../../shared/types/git'
import { t } from '../../../i18n'
import { openStore, WORKSPACE } from '../../../store/testing'
import { gitStatusErrorReducer } from '../status-error'
import { draftsOf, dropDraft, keepDrafts } from './drafts'
import {
  commitButtons,
  commitContent,
  committablePaths,
  gitPublishAction,
  pullRequestBlocker,
  selectionNewFiles,
} from './rules'

const READY: GitConveyorStatus = {
  folder: '/project',
  branch: 'topic',
  head: '0123456789abcdef',
  lastCommitMessage: 'Do it',
  dirtyFiles: 0,
  dirtyTrackedFiles: 0,
  ahead: 0,
  behind: 0,
  hasUpstream: true,
  pushRemote: 'origin',
  upstreamBranch: 'topic',
  baseBranch: 'main',
  aheadOfBase: 1,
  pullRequestRepo: 'acme/tool',
  openPullRequest: null,
}
const entry = (columns: string): GitStatusEntry => ({
  index: columns[0]!,
  worktree: columns[1]!,
  isStaged: !' ?'.includes(columns[0]!),
})
const selection = (...paths: string[]) => ({ folder: '/project', files: paths.length, paths })

test('which changes a commit could take', () => {
  const entries = { staged: entry('A '), changed: entry(' M'), new: entry('??') }
  expect(committablePaths(entries)).toEqual(['staged', 'changed'])
  expect(committablePaths(entries, selection('changed', 'new', 'gone'))).toEqual(['changed'])
  expect(selectionNewFiles(entries, selection('changed', 'new'))).toEqual(['new'])
  expect(selectionNewFiles(entries)).toEqual([])
  const paths = ['changed', 'new', 'late']
  expect(commitContent(entries, paths, ['late', 'changed'])).toEqual({
    selectableNewFiles: ['new'],
    newFiles: [],
    hasTrackedChanges: true,
  })
  expect(commitContent({ late: entry('??') }, paths, ['late'])).toEqual({
    selectableNewFiles: ['late'],
    newFiles: ['late'],
    hasTrackedChanges: false,
  })
})

test.each([
  ['changes', {}, true, false, 'commitPush', true, true],
  ['new files alone', {}, false, true, null, true, true],
  ['new files above unpushed commits', { ahead: 1 }, false, true, 'push', true, false],
  ['unpushed commits', { ahead: 1 }, false, false, 'push', false, false],
  ['a branch not published', { hasUpstream: false }, false, false, 'push', false, false],
  ['other changes', { ahead: 1, dirtyTrackedFiles: 1 }, false, false, 'pushBlocked', false, false],
  ['no commit yet', { head: '', hasUpstream: false }, false, false, null, false, false],
  ['nothing', {}, false, false, null, false, false],
] as const)(
  'what is offered with %s',
  (_, changes, hasChanges, hasNew, action, commit, commitPush) => {
    const publishAction = gitPublishAction({ ...READY, ...changes }, hasChanges)
    expect(publishAction).toBe(action)
    expect(commitButtons(publishAction, hasNew)).toEqual({ commit, commitPush })
  },
)

test.each([
  [{}, null],
  [{ aheadOfBase: null }, null],
  [{ branch: null }, 'A named branch is required'],
  [{ branch: 'main' }, 'You are on the base branch main'],
  [{ dirtyTrackedFiles: 1, aheadOfBase: 0 }, 'Commit changes before'],
  [{ aheadOfBase: 0 }, 'no commits that main lacks'],
  [{ ahead: 1 }, 'Push the branch before'],
  [{ hasUpstream: false }, 'Push the branch before'],
  [{ pullRequestRepo: null, baseBranch: null }, 'need a GitHub remote'],
  [{ baseBranch: null }, 'no base branch yet'],
])('with %j the way to a pull request: %s', (changes, expected) => {
  const blocker = pullRequestBlocker({ ...READY, ...changes }, t)
  if (expected === null) expect(blocker).toBeNull()
  else expect(blocker).toContain(expected)
})

test('a dismissed error stays away while only it repeats', () => {
  const failed = (message: string) => ({ type: 'failed', message }) as const
  const shown = gitStatusErrorReducer(null, failed('a'))
  const hidden = gitStatusErrorReducer(shown, { type: 'dismissed' })
  expect(gitStatusErrorReducer(hidden, failed('a'))?.dismissed).toBe(true)
  expect(gitStatusErrorReducer(hidden, failed('b'))?.dismissed).toBe(false)
  expect(gitStatusErrorReducer(hidden, { type: 'succeeded' })).toBeNull()
})

const COMMIT = {
  target: { workspaceId: WORKSPACE.id, folder: '/project', branch: 'topic' },
  message: ' Do it ',
  pushAfter: true,
  paths: ['a'],
  newFiles: [],
}

test('a commit is pushed for its own folder, also once another project is shown', async () => {
  const { bridge, get, set } = await openStore({
    'git:conveyor-commit': () => ({ ...READY, ahead: 1 }),
    'git:conveyor-push': () => READY,
  })
  const { commitConveyorChanges } = await import('./steps')
  const outcome = commitConveyorChanges(COMMIT)
  set({ workspaces: [WORKSPACE], activeWorkspace: { ...WORKSPACE, id: 'w2' } })
  await expect
    .poll(() => get().confirmRequest)
    .toMatchObject({
      title: `Push the branch of ${WORKSPACE.name}?`,
      message: 'Push topic to origin/topic?',
      unasked: true,
    })
  get().resolveConfirm(true)
  expect(await outcome).toMatchObject({ isPushed: true })
  expect(bridge.callsTo('git:conveyor-push')).toEqual([[COMMIT.target, 'origin/topic']])
  expect(bridge.callsTo('git:conveyor-commit')).toEqual([
    [COMMIT.target, { message: 'Do it', paths: ['a'] }],
  ])
  await expect(commitConveyorChanges(COMMIT)).rejects.toThrow('The active workspace changed')
})

test('nothing is pushed once another branch is checked out, and the commit is not denied', async () => {
  await openStore({ 'git:conveyor-commit': () => ({ ...READY, branch: 'main' }) })
  const { commitConveyorChanges, PushAfterCommitError } = await import('./steps')
  const error = await commitConveyorChanges(COMMIT).catch((failure) => failure)
  expect(error).toBeInstanceOf(PushAfterCommitError)
  expect(error.message).toMatch(/^Commit 01234567 was saved locally, .* no longer topic/)
})

test('a commit that leaves changes behind can not be pushed, and a push may be declined', async () => {
  let left = 1
  const { get } = await openStore({
    'git:conveyor-commit': () => ({ ...READY, dirtyTrackedFiles: left }),
  })
  const { commitConveyorChanges } = await import('./steps')
  await expect(commitConveyorChanges(COMMIT)).rejects.toThrow(
    'Push did not complete: Commit the working tree before pushing.',
  )
  left = 0
  const outcome = commitConveyorChanges(COMMIT)
  await expect.poll(() => get().confirmRequest).not.toBeNull()
  get().resolveConfirm(false)
  expect(await outcome).toMatchObject({ isPushed: false })
})

test('a commit that ends takes its own message along, not the next one', () => {
  keepDrafts('w', { message: 'First' })
  keepDrafts('w', { message: 'Next' })
  dropDraft('w', 'message', 'First')
  expect(draftsOf('w').message).toBe('Next')
  dropDraft('w', 'message', 'Next')
  expect(draftsOf('w').message).toBeUndefined()
})
