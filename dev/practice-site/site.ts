import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { lookup } from 'mrmime'
import { generate } from 'selfsigned'
import { ROOT } from '../root'
import { catalogPage } from './catalog'
import { SITE_VARIABLE } from './internet.js'
import { startPracticeRegistry } from './registry'

const FOLDER = join(ROOT, 'dev/practice-site')
/** A folder for each host that the application knows, with the files it serves. */
const FILES = join(FOLDER, 'files')
const CATALOG = 'https://vell.example/packages'

type Answer = string | Buffer | ((request: IncomingMessage, response: ServerResponse) => void)

export interface PracticeSite {
  port: number
  certificate: string
  realHosts: string[]
  /** With this and `PRACTICE_SWITCHES` the application's requests to the practice hosts come here. */
  env: Record<string, string>
  /** Serves something else at an address, such as a newer version or a failure. */
  serve(url: string, answer: Answer): void
  /** Where the agents' packages come from; may be closed before the rest. */
  registry: Awaited<ReturnType<typeof startPracticeRegistry>>
  /** The addresses asked for so far. */
  requests: string[]
  close(): Promise<void>
}

function fileAt(host: string, pathname: string): Buffer | undefined {
  const path = join(FILES, host, decodeURIComponent(pathname))
  if (!path.startsWith(join(FILES, host))) return undefined
  try {
    return readFileSync(path)
  } catch {
    return undefined
  }
}

/**
 * One local server for all the outside hosts that the application asks. Only tests let it stand in
 * for `realHosts` too, which exist and which a user is to reach.
 */
export async function startPracticeSite(realHosts: string[] = []): Promise<PracticeSite> {
  const hosts = [...readdirSync(FILES), new URL(CATALOG).hostname, ...realHosts]
  const { cert, private: key } = await generate([{ name: 'commonName', value: 'Practice site' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    extensions: [
      { name: 'basicConstraints', cA: true },
      { name: 'subjectAltName', altNames: hosts.map((value) => ({ type: 2, value })) },
    ],
  })
  const registry = await startPracticeRegistry()
  const served = new Map<string, Answer>()
  const requests: string[] = []
  const server = createServer({ cert, key }, (request, response) => {
    const { href, host, pathname, origin, searchParams } = new URL(
      request.url ?? '/',
      `https://${request.headers.host}`,
    )
    requests.push(href)
    const made =
      origin + pathname === CATALOG ? catalogPage(Number(searchParams.get('page') ?? 1)) : undefined
    const answer = served.get(href) ?? made ?? fileAt(host, pathname)
    if (typeof answer === 'function') return answer(request, response)
    if (answer === undefined) response.statusCode = 404
    response.setHeader('content-type', lookup(pathname) ?? 'text/plain')
    response.end(answer)
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo

  return {
    port,
    certificate: cert,
    realHosts,
    registry,
    env: {
      // For the application and its agents; the user's terminals never see it.
      VELL_DESKTOP_NPM_REGISTRY: registry.address,
      [SITE_VARIABLE]: JSON.stringify({ port, certificate: cert, realHosts }),
    },
    serve: (url, answer) => void served.set(url, answer),
    requests,
    async close() {
      await registry.close()
      server.closeAllConnections()
      server.close()
      await once(server, 'close')
    },
  }
}
