/** Other formatters answer the same, but take a tenth of a second to load. */
export const systemLocale = (): string => new Intl.PluralRules().resolvedOptions().locale

export function systemLanguages(): string[] {
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env
  const named = [...(LANGUAGE ?? '').split(':'), LC_ALL || LC_MESSAGES || LANG || '']
  const tags = named
    .map((name) => name.replace(/[.@].*$/, '').replace('_', '-'))
    .filter((tag) => tag && tag !== 'C' && tag !== 'POSIX')
  return tags.length > 0 ? [...new Set(tags)] : [systemLocale()]
}
