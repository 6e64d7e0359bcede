import type { ResolutionProbes } from './probes'

export interface Machine {
  files: string[]
  windows?: boolean
  env?: Record<string, string>
  /** Program name to what it prints. */
  outputs?: Record<string, string>
}

/** A made-up machine; its folders follow from its files. */
export function machine({ files, windows = false, env = {}, outputs = {} }: Machine) {
  const separator = windows ? '\\' : '/'
  const folders = new Set<string>()
  for (const file of files) {
    const parts = file.split(separator)
    // Adds each parent but not the file itself: `/a/b/c` gives an empty string, `/a` and `/a/b`.
    for (let i = 1; i < parts.length; i++) folders.add(parts.slice(0, i).join(separator))
  }
  const asked: string[] = []
  const probes: ResolutionProbes = {
    isWindows: windows,
    env: windows ? { PATH: 'C:\\bin', ...env } : { HOME: '/home/me', PATH: '/bin', ...env },
    exists: (path) => files.includes(path) || folders.has(path),
    isDirectory: (path) => folders.has(path),
    listDir: (path) => [
      ...new Set(
        [...files]
          .filter((file) => file.startsWith(path + separator))
          .map((file) => file.slice(path.length + 1).split(separator)[0]!),
      ),
    ],
    capture(command) {
      asked.push(command)
      // A command without a listed output gives null, though it still counts as asked.
      return outputs[command] ?? null
    },
    appInstallRoot: windows ? 'C:\\data\\vell-agent' : '/data/vell-agent',
  }
  return { probes, asked }
}
