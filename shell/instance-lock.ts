import {
  type FSWatcher,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  watch,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'

export interface Launch {
  argv: string[]
  workingDirectory: string
}

/** Tells a process from a later one that got the same number. Null when it has ended. */
function identify(pid: number): string | null {
  try {
    process.kill(pid, 0)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EPERM') return null
  }
  if (process.platform !== 'linux') return String(pid)
  try {
    const [state, ...rest] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').pop()!.split(' ')
    return state === 'Z' || state === 'X' ? null : `${pid} ${rest[18]}`
  } catch {
    return null
  }
}

function readOwner(path: string): string | null {
  try {
    return readFileSync(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

/** One instance for each folder; later launches leave word with the first. */
export class InstanceLock {
  private readonly path: string
  private readonly launches: string
  private watcher: FSWatcher | null = null
  private readonly self = identify(process.pid)!

  constructor(folder: string) {
    this.path = join(folder, 'instance.lock')
    this.launches = join(folder, 'instance-launches')
    mkdirSync(this.launches, { recursive: true })
  }

  /** False when another instance runs; it is told of this launch. */
  acquire(launch: Launch, onLaunch: (launch: Launch) => void): boolean {
    while (!this.claim()) {
      const owner = readOwner(this.path)
      if (owner === null) continue
      if (identify(Number.parseInt(owner, 10)) === owner) {
        this.leaveWord(launch)
        return false
      }
      this.removeStale(owner)
    }
    this.listen(onLaunch)
    return true
  }

  release(): void {
    this.watcher?.close()
    if (readOwner(this.path) === this.self) rmSync(this.path, { force: true })
  }

  /** A link comes to be with its content, or not at all. */
  private claim(): boolean {
    const own = `${this.path}.${process.pid}`
    writeFileSync(own, this.self)
    try {
      linkSync(own, this.path)
      return true
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
      throw error
    } finally {
      rmSync(own, { force: true })
    }
  }

  private removeStale(owner: string): void {
    const aside = `${this.path}.${process.pid}.stale`
    try {
      renameSync(this.path, aside)
      // Another instance was quicker and this is its lock: give it back.
      if (readOwner(aside) !== owner) linkSync(aside, this.path)
    } catch {
      // Somebody else is at it; the next round sees what came of it.
    } finally {
      rmSync(aside, { force: true })
    }
  }

  private leaveWord(launch: Launch): void {
    const name = `${Date.now()}-${process.pid}`
    const draft = join(this.launches, `.${name}`)
    writeFileSync(draft, JSON.stringify(launch))
    renameSync(draft, join(this.launches, name))
  }

  private listen(onLaunch: (launch: Launch) => void): void {
    const read = (report: boolean) => {
      for (const name of readdirSync(this.launches).sort()) {
        if (name.startsWith('.')) continue
        const path = join(this.launches, name)
        const text = readOwner(path)
        rmSync(path, { force: true })
        if (text && report) onLaunch(JSON.parse(text) as Launch)
      }
    }
    // What lies here was meant for an instance that has ended.
    read(false)
    this.watcher = watch(this.launches, () => read(true))
    this.watcher.unref()
  }
}
