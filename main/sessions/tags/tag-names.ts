export const MAX_TAG_LENGTH = 32

/** How every tag is stored and compared: those of sessions and of notes. */
export const normalizeTag = (tag: string): string => tag.trim().toLowerCase().replace(/^#/, '')

export const isValidTag = (tag: string): boolean => tag.length > 0 && tag.length <= MAX_TAG_LENGTH

/** The valid ones in their stored form, once each. */
export const normalizeTags = (tags: readonly string[]): string[] => [
  ...new Set(tags.map(normalizeTag).filter(isValidTag)),
]
