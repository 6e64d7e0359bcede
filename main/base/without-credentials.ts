/** An address may hold a password or a token, which nobody is to read in a message or a log. */
export const withoutCredentials = (text: string): string =>
  text.replace(/\b(https?:\/\/)[^\s/]+@/gi, '$1')
