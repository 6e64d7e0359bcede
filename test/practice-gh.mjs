// Stands in for the command line of GitHub: the pull requests of its folder's `state.json`, on the
// repositories named there, each a bare one on this disk. Writes down how it was called.
import { execFileSync } from 'node:child_process'
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseArgs } from 'node:util'

/**
 * A failure to report as the command would: `run` prints its message and sets exit code 1, but
 * rethrows any other error.
 */
class Refusal extends Error {}

const text = { type: /** @type {const} */ ('string') }
/**
 * `parseArgs` is strict by default, so an option not listed here makes `run` throw.
 */
const OPTIONS = {
  ...Object.fromEntries(
    ['repo', 'head', 'base', 'state', 'json', 'limit', 'title', 'body', 'method', 'field'].map(
      (name) => [name, text],
    ),
  ),
  'body-file': text,
  draft: { type: /** @type {const} */ ('boolean') },
}

function hasBranch(folder, branch) {
  try {
    execFileSync('git', ['show-ref', '--verify', `refs/heads/${branch}`], {
      cwd: folder,
      stdio: 'ignore',
    })
    return true
  } catch {
    return false
  }
}

function create(state, { repo, head, base, title, body = '', draft = false }) {
  // For the repository "owner/app", "fix" gives owner and "fix", while "fork:fix" gives fork and
  // "fix". The search below tries `repo` first, then takes the first repository of that owner.
  const [owner, branch] = head.includes(':') ? head.split(':') : [repo.split('/')[0], head]
  // Its own branch, unless that of a fork is named.
  const source = [repo, ...Object.keys(state.repos)].find((name) => name.startsWith(`${owner}/`))
  if (!source || !hasBranch(state.repos[source], branch)) {
    throw new Refusal(
      'pull request create failed: GraphQL: Head sha can not be blank (createPullRequest)',
    )
  }
  if (!hasBranch(state.repos[repo], base)) {
    throw new Refusal(
      'pull request create failed: GraphQL: Base ref must be a branch (createPullRequest)',
    )
  }
  // Only an open pull request blocks; after a merge the same head can be used again.
  const known = state.pulls.find((pull) => pull.repo === repo && pull.head === head && pull.open)
  if (known) {
    throw new Refusal(
      `a pull request for branch "${head}" into branch "${base}" already exists:\n${known.url}`,
    )
  }
  // Pull requests are closed but stay in the list, so its length plus one is a fresh number,
  // counted across all repositories.
  const number = state.pulls.length + 1
  const url = `https://github.com/${repo}/pull/${number}`
  state.pulls.push({ repo, number, url, owner, branch, head, base, title, body, draft, open: true })
  return url
}

function find(state, url) {
  const pull = state.pulls.find((known) => known.url === url)
  if (!pull) throw new Refusal(`no pull request found for ${url}`)
  return pull
}

export function run(folder, args) {
  const file = join(folder, 'state.json')
  // Logged before anything can fail, so refused calls are seen too. JSON escapes line breaks,
  // which keeps each call on one line.
  appendFileSync(join(folder, 'calls.jsonl'), `${JSON.stringify(args)}\n`)
  const state = JSON.parse(readFileSync(file, 'utf8'))
  const { values, positionals } = parseArgs({ args, options: OPTIONS, allowPositionals: true })
  // Both forms say that the body comes on standard input. It is read only then, as reading could
  // otherwise wait for an end that does not come.
  const isBodyInput = values['body-file'] === '-' || values.field === 'body=@-'
  if (isBodyInput) values.body = readFileSync(0, 'utf8')
  const [topic, action, url] = positionals
  const command = topic === 'api' ? 'api' : `${topic} ${action}`
  const answers = {
    'pr list': () =>
      state.pulls
        .filter((pull) => pull.open && pull.repo === values.repo && pull.branch === values.head)
        .map((pull) => ({ ...pull, headRepositoryOwner: { login: pull.owner } })),
    'pr create': () => create(state, values),
    'pr view': () => {
      const { branch, body } = find(state, url)
      return { headRefName: branch, body }
    },
    'pr edit': () => {
      find(state, url).body = values.body
      return url
    },
    api: () => {
      // "repos/owner/app/pulls/7" gives "owner/app" and "7". Any other path leaves both undefined,
      // and `find` refuses the resulting address.
      const [, repo, number] = /^repos\/([^/]+\/[^/]+)\/pulls\/(\d+)$/.exec(action) ?? []
      const pull = find(state, `https://github.com/${repo}/pull/${number}`)
      pull.body = values.body
      return pull
    },
  }
  try {
    // A failure set for "pr edit" matches any call whose joined arguments begin so; one with an
    // empty text is passed over.
    const failure = Object.entries(state.failures).find(
      ([beginning, words]) => words && args.join(' ').startsWith(beginning),
    )
    if (failure) throw new Refusal(failure[1])
    if (!answers[command]) throw new Refusal(`unknown command "${command}" for "gh"`)
    const answer = answers[command]()
    // Reached only once the answer succeeded, so a refusal leaves the stored state as it was.
    writeFileSync(file, JSON.stringify(state))
    // The notice goes to standard error, which keeps standard output to the answer alone.
    console.error(state.notice)
    console.log(typeof answer === 'string' ? answer : JSON.stringify(answer))
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    console.error(error.message)
    process.exitCode = 1
  }
}
