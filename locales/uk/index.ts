import type { Translation } from '../../shared/i18n/keys'

export default {} satisfies Translation
