/*
 * Tests the downloads of themes, gallery images and other texts: which addresses are refused, and
 * what happens with redirects, endless or slow answers and unusable entries. A practice site
 * stands in for the hosts, and each test tells it through site.serve what to answer for a URL; a
 * later answer replaces an earlier one. The tests share one folder for installed themes, so the
 * one that expects it to be empty has to run before the gallery test, which installs a theme
 * there.
 */
import dns from 'node:dns'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { joinPracticeInternet } from '../../dev/practice-site/internet.js'
import { type PracticeSite, startPracticeSite } from '../../dev/practice-site/site'
import { fetchText } from '../base/fetch-text'
import { fetchGalleryImage, fetchGalleryThemes } from './gallery'
import { guardedFetch } from './guarded-fetch'
import { assertSafeThemeUrl } from './safe-address'
import { installThemeFromUrl } from './saved-themes'

const HOST = 'https://themes.vell-corvane.example'
const LIMITS = { timeoutMs: 20_000, maxBytes: 100 }
let site: PracticeSite
let leave: () => void
const folder = mkdtempSync(join(tmpdir(), 'themes-'))

beforeAll(async () => {
  site = await startPracticeSite()
  leave = joinPracticeInternet(site)
})
afterAll(async () => {
  leave()
  rmSync(folder, { recursive: true })
  await site.close()
})

const redirectTo = (location: string) => (_: unknown, response: ServerResponse) =>
  void response.writeHead(302, { location }).end()

test.each([
  ['http://a.example/', 'theme URLs must use https, got http:'],
  ['https://localhost./', 'host "localhost." is blocked (local'],
  ['https://printer.local/', 'host "printer.local" is blocked (local'],
  ['https://127.1/', 'host "127.0.0.1" is blocked (private/reserved IPv4'],
  ['https://100.64.0.1/', 'IPv4'],
  ['https://172.31.255.255/', 'IPv4'],
  ['https://[::1]/', 'host "::1" is blocked (private/reserved IPv6'],
  ['https://[::ffff:127.0.0.1]/', 'IPv6'],
  ['https://[fd00::1]/', 'IPv6'],
  ['https://[fe80::1]/', 'IPv6'],
])('refuses %s', async (url, message) => {
  await expect(assertSafeThemeUrl(new URL(url))).rejects.toThrow(message)
})

test.each(['100.63.0.1', '172.32.0.1', '[fec0::1]', '[::ffff:8.8.8.8]'])(
  'lets the public address %s pass',
  async (host) => {
    await expect(assertSafeThemeUrl(new URL(`https://${host}/`))).resolves.toHaveLength(1)
  },
)

test('a host that is out of reach is named', async () => {
  await expect(guardedFetch('https://nowhere.invalid/a.json')).rejects.toThrow(
    'Could not reach nowhere.invalid',
  )
})

test('a redirect to a private address reaches nobody there', async () => {
  // Connections are counted, not requests, so that even an attempt that fails in the TLS handshake
  // would show.
  let connections = 0
  const inside = createServer().on('connection', () => connections++)
  inside.listen(0, '127.0.0.1')
  await once(inside, 'listening')
  onTestFinished(() => void inside.close())
  const { port } = inside.address() as AddressInfo
  site.serve(`${HOST}/away`, redirectTo(`https://127.0.0.1:${port}/`))
  await expect(guardedFetch(`${HOST}/away`)).rejects.toThrow('blocked (private/reserved IPv4')
  // fetchText refuses the private address under either protocol, so https alone is not enough to
  // get there.
  for (const protocol of ['http', 'https']) {
    site.serve(`${HOST}/away`, redirectTo(`${protocol}://127.0.0.1:${port}/`))
    await expect(fetchText(`${HOST}/away`, LIMITS)).rejects.toThrow('not a public https address')
  }
  expect(connections).toBe(0)
})

test('five redirects are followed, a sixth is not', async () => {
  // Step 0 leads to step 1 and so on, up to step 5, which leads to step 6. From step 1 that makes
  // five redirects, from step 0 six.
  for (let step = 0; step < 6; step++) {
    site.serve(`${HOST}/step-${step}`, redirectTo(`/step-${step + 1}`))
  }
  site.serve(`${HOST}/step-6`, 'there')
  // Nobody reads this body, so resume lets it run off; otherwise the response would stay open.
  expect((await guardedFetch(`${HOST}/step-1`)).resume().statusCode).toBe(200)
  await expect(guardedFetch(`${HOST}/step-0`)).rejects.toThrow('exceeded 5 redirects')
})

test('other downloads follow a redirect to a public address, but not for ever', async () => {
  site.serve(`${HOST}/moved`, redirectTo('https://vell.example/new'))
  site.serve('https://vell.example/new', 'there')
  expect(await fetchText(`${HOST}/moved`, LIMITS)).toEqual({ status: 200, text: 'there' })
  site.serve(`${HOST}/circle`, redirectTo('/circle'))
  await expect(fetchText(`${HOST}/circle`, LIMITS)).rejects.toThrow('too often')
})

test('a server that changes the protocol has sent no theme', async () => {
  // Node's HTTP client announces a 101 as an upgrade and not as an ordinary response, yet the
  // installation must fail with that status. The answer is written straight to the socket to get
  // it out in this form.
  site.serve(`${HOST}/other.json`, (_, { socket }) => {
    socket?.write('HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: x\r\n\r\n')
  })
  await expect(installThemeFromUrl(folder, `${HOST}/other.json`)).rejects.toThrow('failed: 101')
})

test('a name that is not found in time is given up', async () => {
  // Made before the spy is in place, so this is a real signal that fires after 10 ms.
  const limit = AbortSignal.timeout(10)
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(limit)
  // This lookup never calls back, so nothing but the time limit can end the wait.
  vi.spyOn(dns, 'lookup').mockImplementation(() => {})
  // Named imports of a built-in module see a replaced function only after this call. For the same
  // reason it is repeated once the mocks are gone.
  syncBuiltinESMExports()
  onTestFinished(() => {
    vi.restoreAllMocks()
    syncBuiltinESMExports()
  })
  await expect(guardedFetch('https://slow.invalid/a.json')).rejects.toThrow(/timeout/)
})

test('an endless theme is cut off soon after its limit, and nothing is saved', async () => {
  let sent = 0
  site.serve(`${HOST}/endless.json`, (_, response) => {
    const more = () => {
      // Writes until the buffer is full and goes on at each drain, so the count grows only as fast
      // as the other side takes the data.
      while (!response.destroyed && response.write('x'.repeat(16_384))) sent += 16_384
    }
    response.on('drain', more).on('error', () => {})
    more()
  })
  await expect(installThemeFromUrl(folder, `${HOST}/endless.json`)).rejects.toThrow(
    'theme file too large (limit 262144 bytes)',
  )
  // If the download were still being read, the count would keep climbing during the next 100 ms.
  const atEnd = sent
  await new Promise((resolve) => setTimeout(resolve, 100))
  // What the sockets hold in between may have left by then.
  expect(sent - atEnd).toBeLessThan(1024 * 1024)
  expect(readdirSync(folder)).toEqual([])
})

test('a body that never ends in time is given up', async () => {
  site.serve(`${HOST}/slow.json`, (_, response) => void response.write('{'))
  // Bound before the spy replaces it, so that the mock can call the real one. Whatever limit is
  // asked for becomes one second, counted from the moment of asking.
  const limit = AbortSignal.timeout.bind(AbortSignal)
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => limit(1000))
  onTestFinished(() => void vi.restoreAllMocks())
  await expect(installThemeFromUrl(folder, `${HOST}/slow.json`)).rejects.toThrow(/timeout/)
})

test('the gallery lists what can be used, and installs it', async () => {
  const [harbour] = await fetchGalleryThemes()
  expect(harbour).toMatchObject({ name: 'Harbour', author: 'Vell-Corvane practice site' })
  const entry = await installThemeFromUrl(folder, harbour!.url)
  expect(entry).toEqual({ id: 'harbour', file: harbour!.theme })

  // Only the last entry can be used: the first file lies a folder too deep, the second name is too
  // long and the third is blank once trimmed. The long name still fits into the 1 MiB allowed for
  // the index, so it is the entry that is refused and not the download. The last one loses its
  // broken theme and its gif, but stays in the list.
  const index = [
    { name: 'Deep', kind: 'dark', file: 'themes/a/b.json' },
    { name: 'x'.repeat(900_000), kind: 'dark', file: 'themes/a.json' },
    { name: ' ', kind: 'dark', file: 'themes/a.json' },
    {
      name: 'Plain',
      kind: 'light',
      file: 'themes/plain.json',
      theme: { broken: true },
      author: ' Ann ',
      screenshot: 'themes/plain/screenshot.gif',
    },
  ]
  site.serve(`${HOST}/index.json`, JSON.stringify(index))
  expect(await fetchGalleryThemes()).toEqual([
    { name: 'Plain', kind: 'light', url: `${HOST}/themes/plain.json`, author: 'Ann' },
  ])
})

test('a screenshot comes as an image of the gallery, or not at all', async () => {
  const url = `${HOST}/themes/a/screenshot.png`
  site.serve(url, (_, response) =>
    response.setHeader('content-type', 'image/PNG; charset=binary').end('png'),
  )
  // The type is compared in lower case and without its charset; cG5n is the word png in base64.
  expect(await fetchGalleryImage(url)).toEqual({ dataUri: 'data:image/png;base64,cG5n' })
  site.serve(url, (_, response) => response.setHeader('content-type', 'text/html').end('<p>'))
  await expect(fetchGalleryImage(url)).rejects.toThrow('(content-type: text/html)')
  // Refused for its path alone, before any request is made.
  await expect(fetchGalleryImage(`${HOST}/other.png`)).rejects.toThrow('not an allowed gallery')
})
