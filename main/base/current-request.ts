import { AsyncLocalStorage } from 'node:async_hooks'

interface Request {
  isOver: boolean
}

const requests = new AsyncLocalStorage<Request>()

/** Answers a request of the page. */
export async function asRequest<Result>(answer: () => Result | Promise<Result>): Promise<Result> {
  const request = { isOver: false }
  try {
    return await requests.run(request, answer)
  } finally {
    request.isOver = true
  }
}

/** For what may be known for that long. Watches, timers and agents outlive the request that started them. */
export function currentRequest(): object | undefined {
  const request = requests.getStore()
  return request?.isOver ? undefined : request
}
