import { readFileSync } from 'node:fs'

const KIB = 1024

/** The most memory that this process has held. What Linux counts for it begins with its parent's. */
export function peakMemory(): number {
  const own =
    process.platform === 'linux' &&
    /^VmHWM:\s*(\d+) kB/m.exec(readFileSync('/proc/self/status', 'utf8'))?.[1]
  return (own ? Number(own) : process.resourceUsage().maxRSS) * KIB
}
