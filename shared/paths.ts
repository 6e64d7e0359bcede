type PlatformHost = { vellDesktop?: { system?: { platform?: string } } }

/** The platform name: from the bridge in the page, from the process elsewhere. */
function currentPlatform(): string {
  const bridged = (globalThis as PlatformHost).vellDesktop?.system?.platform
  return bridged ?? (typeof process === 'undefined' ? 'linux' : process.platform)
}

/** A key under which spellings of one folder fall together: no trailing separators, case folded on Windows. */
export function pathGroupKey(path: string, caseInsensitive?: boolean): string {
  let end = path.length
  while (end > 0 && (path[end - 1] === '/' || path[end - 1] === '\\')) end--
  const trimmed = path.slice(0, end)
  const fold = caseInsensitive ?? currentPlatform() === 'win32'
  return fold ? trimmed.toLowerCase() : trimmed
}

export function pathsEqual(a: string, b: string, caseInsensitive?: boolean): boolean {
  return pathGroupKey(a, caseInsensitive) === pathGroupKey(b, caseInsensitive)
}

/** The last part of a path of any platform; a root is its own. */
export const baseName = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path
