import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'

interface PracticePull {
  repo: string
  number: number
  url: string
  branch: string
  base: string
  title: string
  body: string
  open: boolean
}

interface PracticeState {
  repos: Record<string, string>
  pulls: PracticePull[]
  failures: Record<string, string>
  notice: string
}

export interface PracticeGh {
  /** The search path on which it is found before any other. */
  path: string
  /** The arguments of each call, with a command only of those that begin with it. */
  calls: (command?: string) => string[][]
  pulls: () => PracticePull[]
  merge: (url: string) => void
  /** Makes what begins like "pr edit" fail with this text; an empty one lets it work again. */
  fail: (command: string, text: string) => void
}

/** A `gh` in a folder of its own that knows these repositories: "owner/name" to a bare one here. */
export function practiceGh(folder: string, repos: Record<string, string>): PracticeGh {
  mkdirSync(folder, { recursive: true })
  const program = join(folder, 'gh')
  const code = new URL('./practice-gh.mjs', import.meta.url)
  writeFileSync(
    program,
    `#!${process.execPath}\nimport(${JSON.stringify(code.href)}).then(({ run }) => run(${JSON.stringify(folder)}, process.argv.slice(2)))\n`,
  )
  chmodSync(program, 0o755)
  const file = join(folder, 'state.json')
  const read = (): PracticeState => JSON.parse(readFileSync(file, 'utf8'))
  const write = (state: PracticeState) => writeFileSync(file, JSON.stringify(state))
  write({
    repos,
    pulls: [],
    failures: {},
    notice: 'A new release of gh is available\nhttps://github.com/cli/cli/releases/tag/v9.9.9',
  })
  const log = join(folder, 'calls.jsonl')
  return {
    path: [folder, process.env.PATH].join(delimiter),
    calls: (command = '') =>
      (existsSync(log) ? readFileSync(log, 'utf8') : '')
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line) as string[])
        .filter((args) => args.join(' ').startsWith(command)),
    pulls: () => read().pulls,
    merge: (url) => {
      const state = read()
      write({
        ...state,
        pulls: state.pulls.map((pull) => (pull.url === url ? { ...pull, open: false } : pull)),
      })
    },
    fail: (command, text) => {
      const state = read()
      write({ ...state, failures: { ...state.failures, [command]: text } })
    },
  }
}

/**
 * Gives a repository an origin whose address is on GitHub. What goes there reaches a bare clone at
 * `remote`; `login` stands in the address, as the user's token may.
 */
export function publishOnGithub(
  git: (...args: string[]) => unknown,
  { name, remote, login = '' }: { name: string; remote: string; login?: string },
): void {
  const address = `https://${login}github.com/${name}.git`
  git('clone', '--quiet', '--bare', '.', remote)
  git('remote', 'add', 'origin', address)
  git('config', `url.${remote}.insteadOf`, address)
  git('fetch', '--quiet')
}
