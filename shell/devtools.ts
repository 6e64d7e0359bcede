import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'
import { decode, encode, HEADER_BYTES, messageLength } from './cbor'

type Commands = ProtocolMapping.Commands
export type Events = ProtocolMapping.Events

interface Pending {
  method: string
  resolve(result: never): void
  reject(error: Error): void
}

interface Message {
  id?: number
  method?: string
  sessionId?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
}

type Listener<E extends keyof Events> = (params: Events[E][0], sessionId?: string) => void

/** The browser's devtools protocol over its private pipe. */
export class DevTools {
  private lastId = 0
  private received: Buffer[] = []
  private size = 0
  /** How many bytes the next message needs before reading on makes sense. */
  private wanted = HEADER_BYTES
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
      this.input.write(encode({ id, method, params: params ?? {}, sessionId }))
    })
  }

  on<E extends keyof Events>(event: E, listener: Listener<E>): () => void {
    const all = this.listeners.get(event) ?? new Set()
    this.listeners.set(event, all.add(listener as Listener<keyof Events>))
    return () => all.delete(listener as Listener<keyof Events>)
  }

  private read(chunk: Buffer): void {
    this.received.push(chunk)
    this.size += chunk.length
    while (this.size >= this.wanted) {
      const [first] = this.received
      const bytes = this.received.length === 1 ? first! : Buffer.concat(this.received)
      const length = messageLength(bytes)
      this.received = [bytes]
      this.wanted = length ?? HEADER_BYTES
      if (length === undefined || length > bytes.length) return
      const rest = bytes.subarray(length)
      this.received = rest.length > 0 ? [rest] : []
      this.size = rest.length
      this.wanted = HEADER_BYTES
      this.dispatch(decode(bytes.subarray(0, length)) as Message)
    }
  }

  private dispatch({ id, method = '', params, sessionId, result, error }: Message): void {
    if (id === undefined) {
      for (const listener of [...(this.listeners.get(method) ?? [])])
        listener(params as never, sessionId)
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

/** A page, and the way to speak to it. */
export interface PageTarget {
  devtools: DevTools
  sessionId: string
  targetId: string
}
