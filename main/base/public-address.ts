import { lookup } from 'node:dns'
import { BlockList, isIP } from 'node:net'
import { t } from '../../shared/i18n'

export interface ResolvedAddress {
  address: string
  family: number
}

export class NotPublicError extends Error {
  constructor(
    readonly reason: 'mustUseHttps' | 'hostBlockedIPv4' | 'hostBlockedIPv6' | 'hostBlockedLocal',
    readonly host: string,
  ) {
    super(t('errors.download.notPublic', { host }))
  }
}

/** Loopback, private and link-local ranges. IPv4 addresses in IPv6 form are compared as IPv4. */
const blocked = new BlockList()
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const) {
  blocked.addSubnet(network, prefix, 'ipv4')
}
blocked.addAddress('::', 'ipv6')
blocked.addAddress('::1', 'ipv6')
blocked.addSubnet('fc00::', 7, 'ipv6')
blocked.addSubnet('fe80::', 10, 'ipv6')

function refuseBlocked({ address, family }: ResolvedAddress, host: string): void {
  if (family === 4 && blocked.check(address, 'ipv4'))
    throw new NotPublicError('hostBlockedIPv4', host)
  if (family === 6 && blocked.check(address, 'ipv6'))
    throw new NotPublicError('hostBlockedIPv6', host)
}

const resolveHost = (host: string): Promise<ResolvedAddress[]> =>
  new Promise((resolve, reject) => {
    lookup(host, { all: true }, (error, found) => (error ? reject(error) : resolve(found)))
  })

/** Where an address may be reached: https only, and nothing on this machine or its networks. */
export async function publicAddressesOf(url: URL): Promise<ResolvedAddress[]> {
  if (url.protocol !== 'https:') throw new NotPublicError('mustUseHttps', url.host)
  const host = url.hostname.replace(/^\[|\]$/g, '')
  const family = isIP(host)
  if (family !== 0) {
    const literal = { address: host, family }
    refuseBlocked(literal, host)
    return [literal]
  }
  if (/(^|\.)localhost\.?$|\.local\.?$/i.test(host)) {
    throw new NotPublicError('hostBlockedLocal', host)
  }
  const addresses = await resolveHost(host)
  for (const address of addresses) refuseBlocked(address, host)
  return addresses
}
