import { t } from '../../shared/i18n'
import { NotPublicError, publicAddressesOf, type ResolvedAddress } from '../base/public-address'

/** Where a theme's address may be reached; else why not. */
export const assertSafeThemeUrl = (url: URL): Promise<ResolvedAddress[]> =>
  publicAddressesOf(url).catch((error) => {
    if (!(error instanceof NotPublicError)) throw error
    const { reason, host } = error
    throw new Error(t(`errors.theme.${reason}`, { host, protocol: url.protocol }))
  })
