import { t } from '../../shared/i18n'

const NO_SPACE = ['ENOSPC', 'EDQUOT']

/** For `catch`: a full disk in words that tell the user what to do; any other error as it is. */
export function nameFullDisk(path: string): (cause: unknown) => never {
  return (cause) => {
    const { code = '' } = cause as NodeJS.ErrnoException
    if (!NO_SPACE.includes(code)) throw cause
    throw Object.assign(new Error(t('errors.fs.diskFull', { path }), { cause }), { code })
  }
}
