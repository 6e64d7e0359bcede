import { readdirSync, readFileSync } from 'node:fs'

/** Linux counts in these, whatever the machine. */
const TICKS_A_SECOND = 100

interface Process {
  id: number
  parent: number
  ticks: number
}

function readProcess(id: string): Process[] {
  try {
    const stat = readFileSync(`/proc/${id}/stat`, 'utf8')
    // The name may hold blanks and brackets of its own.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    return [{ id: Number(id), parent: Number(fields[1]), ticks: +fields[11]! + +fields[12]! }]
  } catch {
    return []
  }
}

/** Seconds of processor time that a process and all it has started took; without those left out. */
export function processorSeconds(root: number, isLeftOut: (id: number) => boolean): number {
  const all = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap(readProcess)
  const sum = (id: number): number =>
    isLeftOut(id)
      ? 0
      : all
          .filter(({ parent }) => parent === id)
          .reduce(
            (ticks, child) => ticks + sum(child.id),
            all.find((one) => one.id === id)?.ticks ?? 0,
          )
  return sum(root) / TICKS_A_SECOND
}
