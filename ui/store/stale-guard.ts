/** The latest request wins: a check holds until somebody begins anew on the same guard. */
export function createStaleGuard(): { begin: () => () => boolean } {
  let latest = 0
  return {
    begin() {
      const mine = ++latest
      return () => mine === latest
    },
  }
}
