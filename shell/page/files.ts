import { PICKED_FILES } from '../messages'
import { callService } from './transport'

const paths = new WeakMap<File, string>()

/** What was dropped, by its file: the items of a replayed drop know only that. */
const entries = new WeakMap<File, FileSystemEntry>()
const { webkitGetAsEntry } = DataTransferItem.prototype
DataTransferItem.prototype.webkitGetAsEntry = function () {
  const file = this.getAsFile()
  return webkitGetAsEntry.call(this) ?? (file && entries.get(file)) ?? null
}

export const pathOf = (file: File): string => paths.get(file) ?? ''

async function learnPaths(files: File[]): Promise<void> {
  const scope = globalThis as unknown as Record<string, File[] | undefined>
  scope[PICKED_FILES] = files
  const found = await callService('pathsOfFiles', files.length).catch(() => [])
  files.forEach((file, index) => {
    paths.set(file, found[index] ?? '')
  })
  delete scope[PICKED_FILES]
}

function replayDrop(event: DragEvent, files: File[]): void {
  const dataTransfer = new DataTransfer()
  for (const file of files) dataTransfer.items.add(file)
  const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event
  event.target?.dispatchEvent(
    new DragEvent('drop', {
      bubbles: true,
      cancelable: true,
      composed: true,
      dataTransfer,
      ...{ clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey },
    }),
  )
}

/**
 * A page asks for a file's path and has it at once, but we learn it from the browser a moment
 * later. So the event that brings files waits for that moment.
 */
export function holdFileEvents(): void {
  let queue = Promise.resolve()
  const hold = (event: Event, files: File[], replay: () => void) => {
    if (files.length === 0 || files.every((file) => paths.has(file))) return
    event.stopImmediatePropagation()
    event.preventDefault()
    queue = queue.then(() => learnPaths(files)).then(replay)
  }
  addEventListener(
    'drop',
    (event) => {
      const files = [...(event.dataTransfer?.items ?? [])].flatMap((item) => {
        const file = item.getAsFile()
        const entry = item.webkitGetAsEntry()
        if (file && entry) entries.set(file, entry)
        return file ?? []
      })
      hold(event, files, () => replayDrop(event, files))
    },
    true,
  )
  for (const type of ['input', 'change']) {
    addEventListener(
      type,
      (event) => {
        const { target } = event
        if (!(target instanceof HTMLInputElement) || target.type !== 'file') return
        const replay = () => target.dispatchEvent(new Event(type, { bubbles: true }))
        hold(event, [...(target.files ?? [])], replay)
      },
      true,
    )
  }
}
