import { readdirSync, readFileSync, statSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join, sep } from 'node:path'
import { onTestFinished } from 'vitest'
import { startPracticeSite } from '../../dev/practice-site/site'
import { getVoiceModel } from '../../shared/settings/voice-models'

const HUB = 'https://huggingface.co'
/** Like the real hub, this one sends large files from another host. */
const STORAGE = 'https://storage.hub.example'
const MODELS = ['whisper-base', 'parakeet-v2', 'moonshine-tiny']

export const speechFile = (...names: string[]): string => join(import.meta.dirname, ...names)

/** Serves the tiny models under the names of the real ones, for one test. */
export async function startPracticeHub() {
  const site = await startPracticeSite([HUB, STORAGE].map((url) => new URL(url).hostname))
  onTestFinished(site.close)
  const repoOf = (id: string) => getVoiceModel(id)!.repo
  const fileUrl = (id: string, file: string) =>
    `${HUB}/${repoOf(id)}/resolve/main/${file}?download=true`

  const hub = {
    site,
    /** What the hub lists for a model, with the entries that `change` makes of the true ones. */
    list(id: string, change = (entries: ListEntry[]): unknown => entries) {
      const url = `${HUB}/api/models/${repoOf(id)}/tree/main?recursive=true`
      site.serve(url, JSON.stringify(change(entriesOf(id))))
    },
    /** From now on a file is sent by `send`, or else whole. */
    send(id: string, file: string, send?: (response: ServerResponse, content: Buffer) => void) {
      const content = readFileSync(speechFile(id, file))
      const isLarge = file.endsWith('.onnx')
      const url = isLarge ? `${STORAGE}/${id}/${file}` : fileUrl(id, file)
      site.serve(url, send ? (_, response) => send(response, content) : content)
      if (!isLarge) return
      site.serve(fileUrl(id, file), (_, response) => {
        response.writeHead(302, { location: url }).end()
      })
    },
  }
  for (const id of MODELS) {
    hub.list(id)
    for (const { type, path } of entriesOf(id)) if (type === 'file') hub.send(id, path)
  }
  return hub
}

/** Announces a whole file and sends its first half. */
export function sendHalf(response: ServerResponse, content: Buffer, then?: () => void): void {
  response.writeHead(200, { 'content-length': content.length })
  response.write(content.subarray(0, content.length / 2), then)
}

export const breakOff = (response: ServerResponse, content: Buffer): void =>
  sendHalf(response, content, () => response.destroy())

type ListEntry = ReturnType<typeof entriesOf>[number]

function entriesOf(id: string) {
  const paths = readdirSync(speechFile(id), { recursive: true, encoding: 'utf8' })
  return paths.sort().map((path) => {
    const stats = statSync(speechFile(id, path))
    const type = stats.isFile() ? 'file' : 'directory'
    return { type, path: path.replaceAll(sep, '/'), size: stats.isFile() ? stats.size : 0 }
  })
}
