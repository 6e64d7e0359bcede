// Loaded into the application by `--require`: every name under .example is then found at a
// public address, whose connections go to the practice site. What the application checks stays as
// strict as it is.
import dns from 'node:dns'
import { syncBuiltinESMExports } from 'node:module'
import net from 'node:net'
import tls from 'node:tls'

const PUBLIC_ADDRESS = '203.0.113.10'
export const SITE_VARIABLE = 'VELL_PRACTICE_SITE'

/**
 * @param {{ port: number, certificate: string, realHosts?: string[] }} site
 * @returns {() => void} how to take it back
 */
export function joinPracticeInternet({ port, certificate, realHosts = [] }) {
  /** @param {unknown} host */
  const isPractice = (host) =>
    typeof host === 'string' && (/\.example$/.test(host) || realHosts.includes(host))
  /** @type {any} Patched as they come: their overloads say nothing here. */
  const [names, secure, socket] = [dns, tls, net.Socket.prototype]
  const { lookup } = names
  const { connect: connectSecurely } = secure
  const { connect } = socket
  const local = (address) => (address === PUBLIC_ADDRESS ? '127.0.0.1' : address)

  names.lookup = (host, options, done = options) => {
    if (!isPractice(host)) return lookup(host, options, done)
    const found = options.all ? [{ address: PUBLIC_ADDRESS, family: 4 }] : PUBLIC_ADDRESS
    process.nextTick(done, null, found, 4)
  }
  secure.connect = (to, ...rest) =>
    connectSecurely(isPractice(to?.host) ? { ...to, ca: certificate } : to, ...rest)
  socket.connect = function (...args) {
    const to = Array.isArray(args[0]) ? args[0][0] : args[0]
    if (isPractice(to?.host)) {
      const find = to.lookup ?? dns.lookup
      to.port = port
      to.lookup = (host, options, done) =>
        find(host, options, (error, found, family) =>
          Array.isArray(found)
            ? done(
                error,
                found.map((one) => ({ ...one, address: local(one.address) })),
              )
            : done(error, local(found), family),
        )
    }
    return connect.apply(this, args)
  }
  syncBuiltinESMExports()
  return () => {
    Object.assign(names, { lookup })
    Object.assign(secure, { connect: connectSecurely })
    Object.assign(socket, { connect })
    syncBuiltinESMExports()
  }
}

const site = process.env[SITE_VARIABLE]
if (site) {
  // Not for the agents and terminals that the application starts.
  delete process.env[SITE_VARIABLE]
  joinPracticeInternet(JSON.parse(site))
}
