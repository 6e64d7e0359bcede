/** As one reads it out: names written with different separators match each other. */
export const normalizeModelSearchText = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[_\-./:]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
