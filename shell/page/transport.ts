import {
  BINDING,
  type Delivery,
  type FromPage,
  type LongText,
  PARCEL_PATH,
  type Packed,
  RECEIVER,
  type Services,
  TEXT,
  type ToPage,
} from '../messages'

type Handlers = { [T in ToPage['type']]: (message: Extract<ToPage, { type: T }>) => void }

const scope = globalThis as unknown as Record<string, unknown>
const toMain = scope[BINDING] as (text: string) => void
delete scope[BINDING]

export const send = (message: FromPage) => toMain(JSON.stringify(message))

/** JSON knows no `undefined`, but a handler tells it from null. */
export const holesOf = (args: unknown[]) =>
  args.flatMap((value, index) => (value === undefined ? [index] : []))

export function receive(handlers: Handlers): void {
  const take = (messages: ToPage[]) => {
    for (const message of messages) {
      try {
        ;(handlers[message.type] as (message: ToPage) => void)(message)
      } catch (error) {
        reportError(error)
      }
    }
  }
  Object.defineProperty(scope, RECEIVER, { value: inOrder(take) })
}

const get = globalThis.fetch.bind(globalThis)

async function unpackText(packed: Packed): Promise<string> {
  if (typeof packed === 'string') return packed
  const pieces = packed.map(
    async (id): Promise<string> => (await get(`${location.origin}${PARCEL_PATH}${id}`)).json(),
  )
  return (await Promise.all(pieces)).join('')
}

let lastLongText = Promise.resolve('')

function unpackLongText({ continues, rest }: LongText): Promise<string> {
  const start = continues ? lastLongText : ''
  const text = unpackText(rest)
  lastLongText = Promise.all([start, text]).then((parts) => parts[0] + parts[1])
  return lastLongText
}

async function unpack({ json, texts }: Delivery): Promise<ToPage[]> {
  const [text, ...values] = await Promise.all([unpackText(json), ...texts.map(unpackLongText)])
  return JSON.parse(text, (_, value) => (value?.[TEXT] === undefined ? value : values[value[TEXT]]))
}

/** What arrives while parcels are being fetched waits for them. */
function inOrder(take: (messages: ToPage[]) => void): (delivery: Delivery) => void {
  let waiting = 0
  let taken = Promise.resolve()
  return (delivery) => {
    const { json, texts } = delivery
    if (waiting === 0 && typeof json === 'string' && texts.length === 0) {
      return take(JSON.parse(json))
    }
    waiting += 1
    const messages = unpack(delivery)
    taken = taken
      .then(async () => take(await messages))
      .catch(reportError)
      .finally(() => {
        waiting -= 1
      })
  }
}

interface Waiting {
  resolve(value: never): void
  reject(error: Error): void
}

const waiting = new Map<number, Waiting>()
let lastId = 0

function request<T>(message: (id: number) => FromPage): Promise<T> {
  lastId += 1
  const id = lastId
  return new Promise((resolve, reject) => {
    waiting.set(id, { resolve, reject })
    send(message(id))
  })
}

export const invoke = (channel: string, args: unknown[]): Promise<unknown> =>
  request((id) => ({ type: 'invoke', id, channel, args, holes: holesOf(args) }))

export const callService = <N extends keyof Services>(
  name: N,
  ...args: Parameters<Services[N]>
): ReturnType<Services[N]> =>
  request((id) => ({ type: 'service', id, name, args })) as ReturnType<Services[N]>

export function settle({ id, value, error }: Extract<ToPage, { type: 'reply' }>): void {
  const request = waiting.get(id)
  waiting.delete(id)
  if (error === undefined) request?.resolve(value as never)
  else request?.reject(new Error(error))
}
