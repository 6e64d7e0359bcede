import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'

type Commands = ProtocolMapping.Commands
export type Events = ProtocolMapping.Events

interface Pending {
  method: string
  resolve(result: never): void
  reject(error: Error): void
}

type Listener<E extends keyof Events> = (params: Events[E][0], sessionId?: string) => void

/** The browser's devtools protocol over its private pipe. */
export class DevTools {
  private lastId = 0
  private rest: Buffer[] = []
  private readonly pending = new Map<number, Pending>()
  private readonly listeners = new Map<string, Set<Listener<keyof Events>>>()

  constructor(
    private readonly input: Writable,
    output: Readable,
  ) {
    // The browser may end while we write; its exit is what counts.
    input.on('error', () => {})
    output.on('error', () => {})
    output.on('data', (chunk: Buffer) => this.read(chunk))
    output.once('close', () => this.fail())
  }

  send<C extends keyof Commands>(
    method: C,
    params?: Commands[C]['paramsType'][0],
    sessionId?: string,
  ): Promise<Commands[C]['returnType']> {
    this.lastId += 1
    const id = this.lastId
    return new Promise((resolve, reject) => {
      if (!this.input.writable) return reject(new Error(`${method}: the browser has ended`))
      this.pending.set(id, { method, resolve, reject })
      this.input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  on<E extends keyof Events>(event: E, listener: Listener<E>): () => void {
    const all = this.listeners.get(event) ?? new Set()
    this.listeners.set(event, all.add(listener as Listener<keyof Events>))
    return () => all.delete(listener as Listener<keyof Events>)
  }

  private read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end)
      const message = this.rest.length > 0 ? Buffer.concat([...this.rest, last]) : last
      this.rest = []
      start = end + 1
      this.dispatch(message.toString('utf8'))
    }
    if (start < chunk.length) this.rest.push(chunk.subarray(start))
  }

  private dispatch(text: string): void {
    const { id, method, params, sessionId, result, error } = JSON.parse(text)
    if (id === undefined) {
      for (const listener of [...(this.listeners.get(method) ?? [])]) listener(params, sessionId)
      return
    }
    const request = this.pending.get(id)
    this.pending.delete(id)
    if (error) request?.reject(new Error(`${request.method}: ${error.message}`))
    else request?.resolve(result as never)
  }

  private fail(): void {
    for (const { method, reject } of this.pending.values()) {
      reject(new Error(`${method}: the browser has ended`))
    }
    this.pending.clear()
  }
}
