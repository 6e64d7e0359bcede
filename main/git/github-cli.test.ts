import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { publishOnGithub } from '../../test/gh'
import { gitSandbox } from '../../test/git'
import { getGitConveyorStatus } from './conveyor-status'
import {
  createPullRequest,
  readPullRequestBody,
  resolvePullRequestHeadBranch,
  updatePullRequestBody,
} from './pull-requests'

function hasGh(): boolean {
  try {
    execFileSync('gh', ['--version'], { stdio: 'ignore' })
    return true
  } catch {
    return false
  }
}

const { git, path, repo } = gitSandbox()
const URL = 'https://github.com/acme/tool/pull/7'
const PROJECTS_GONE = {
  message: 'Projects (classic) is being deprecated in favor of the new Projects experience',
  path: ['repository', 'pullRequest', 'projectCards'],
}
const LAST_PAGE = { hasNextPage: false, endCursor: '' }

/** As much of GitHub as the questions of this program need, by what each asks for. */
function answerTo(
  query: string,
  variables: Record<string, unknown>,
  pulls: Record<string, unknown>[],
) {
  if (query.includes('__type(')) return { data: {} }
  if (query.includes('createPullRequest')) {
    const { title, body } = variables.input as { title: string; body: string }
    const pull = {
      id: 'PR_7',
      number: 7,
      url: URL,
      title,
      body,
      headRefName: 'topic',
      headRepositoryOwner: { id: 'U_1', login: 'acme' },
    }
    pulls.push(pull)
    return { data: { createPullRequest: { pullRequest: pull } } }
  }
  if (query.includes('projectItems')) {
    const projectItems = { nodes: [], pageInfo: LAST_PAGE }
    return { data: { repository: { pullRequest: { projectItems } } } }
  }
  if (query.includes('projectCards')) {
    return { data: { repository: { pullRequest: pulls[0] } }, errors: [PROJECTS_GONE] }
  }
  if (query.includes('pullRequests(')) {
    return {
      data: {
        repository: {
          pullRequests: { totalCount: pulls.length, nodes: pulls, pageInfo: LAST_PAGE },
        },
      },
    }
  }
  if (query.includes('pullRequest(')) return { data: { repository: { pullRequest: pulls[0] } } }
  const repository = {
    id: 'R_1',
    name: 'tool',
    owner: { login: 'acme' },
    hasIssuesEnabled: true,
    description: '',
    viewerPermission: 'WRITE',
    defaultBranchRef: { name: 'main' },
  }
  return { data: { repository, repo_000: repository, viewer: { login: 'acme' } } }
}

// The real program, speaking to a server of ours: it accepts what we ask, and we read what it says.
test.skipIf(!hasGh())(
  'the installed gh lists, opens, reads and changes pull requests',
  async () => {
    const pulls: Record<string, unknown>[] = []
    const asked: string[] = []
    const server = createServer(async (request, response) => {
      let text = ''
      for await (const chunk of request) text += chunk
      asked.push(`${request.method} ${request.url} ${text}`)
      response.setHeader('Content-Type', 'application/json')
      const body = text ? JSON.parse(text) : {}
      if (request.method === 'PATCH') {
        Object.assign(pulls[0]!, body)
        response.end(JSON.stringify(pulls[0]))
      } else response.end(JSON.stringify(answerTo(body.query ?? '', body.variables ?? {}, pulls)))
    })
    const socket = path('github.sock')
    await new Promise<void>((resolve) => server.listen(socket, resolve))
    const config = path('gh-config')
    mkdirSync(config)
    writeFileSync(join(config, 'config.yml'), `http_unix_socket: ${socket}\n`)
    vi.stubEnv('GH_CONFIG_DIR', config)
    vi.stubEnv('GH_TOKEN', 'dummy')

    const dir = repo('tool', { a: 'a' })
    publishOnGithub((...args) => git(dir, ...args), { name: 'acme/tool', remote: path('tool.git') })
    git(dir, 'switch', '--quiet', '--create', 'topic')
    git(dir, 'push', '--quiet', '--set-upstream', 'origin', 'topic')
    try {
      expect(await createPullRequest(dir, { title: '-x', body: 'Why' })).toMatchObject({ url: URL })
      expect(pulls).toMatchObject([{ title: '-x', body: 'Why' }])
      expect((await getGitConveyorStatus(dir)).openPullRequest).toEqual({ number: 7, url: URL })
      expect(await resolvePullRequestHeadBranch(dir, URL)).toBe('topic')
      await updatePullRequestBody(dir, URL, '@new')
      expect(await readPullRequestBody(dir, URL)).toBe('@new')
      await expect(createPullRequest(dir, { title: 'x', body: '' })).rejects.toThrow('already open')
    } catch (error) {
      console.error(asked.join('\n'))
      throw error
    } finally {
      server.close()
      vi.unstubAllEnvs()
    }
  },
)
