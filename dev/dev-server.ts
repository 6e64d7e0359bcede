import { createServer, mergeConfig, type Plugin } from 'vite'
import { pageConfig } from './build'

/** Hot reload needs an inline script and a socket, which the page's policy rightly refuses. */
const withoutPolicy: Plugin = {
  name: 'without-content-policy',
  transformIndexHtml: (html) =>
    html.replace(/<meta[^>]*http-equiv="Content-Security-Policy"[^>]*>/i, ''),
}

/** Serves the page with hot reload, and answers its address. */
export async function startDevServer(): Promise<string> {
  const server = await createServer(
    mergeConfig(pageConfig, { server: { host: '127.0.0.1' }, plugins: [withoutPolicy] }),
  )
  await server.listen()
  return server.resolvedUrls!.local[0]!
}
