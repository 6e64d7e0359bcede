import { buildIfChanged } from '../fresh-build'
import { launch } from '../launch'
import { ROOT } from '../root'
import { atMost, type Figure, toKnow } from './support/figures'

const REQUESTS = 2000

export default async function measureBridge(): Promise<Figure[]> {
  await buildIfChanged()
  const app = await launch({ appDir: ROOT })
  try {
    const { inTurn, atOnce } = await app.page.evaluate(async (count) => {
      const { getVersion } = window.vellDesktop.system
      for (let index = 0; index < count; index++) await getVersion()
      const start = performance.now()
      for (let index = 0; index < count; index++) await getVersion()
      const middle = performance.now()
      await Promise.all(Array.from({ length: count }, () => getVersion()))
      return { inTurn: middle - start, atOnce: performance.now() - middle }
    }, REQUESTS)
    return [
      toKnow('ms for a request and its answer', inTurn / REQUESTS),
      atMost('time for requests at once over as many in turn', atOnce / inTurn, 0.8),
    ]
  } finally {
    await app.end()
  }
}
