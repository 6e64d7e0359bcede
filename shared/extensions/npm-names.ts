export const NPM_SOURCE_PREFIX = 'npm:'
export const NPM_PACKAGE_PAGE = 'https://www.npmjs.com/package/'

/** What npm itself takes for a name: nothing in it can lead out of a folder or an address. */
const NPM_NAME_PATTERN = /^(?:@[\w~-][\w.~-]*\/)?[\w~-][\w.~-]*$/
const MAX_NPM_NAME_LENGTH = 214

export const isNpmName = (name: string): boolean =>
  name.length <= MAX_NPM_NAME_LENGTH && NPM_NAME_PATTERN.test(name)
