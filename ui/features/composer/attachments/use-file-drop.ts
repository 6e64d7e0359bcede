import { useEffect, useRef, useState } from 'react'

const isFileDrag = (transfer: DataTransfer | null) => transfer?.types.includes('Files') ?? false

/** Folders are not attached: the window opens them as workspaces. */
const droppedFiles = (transfer: DataTransfer): File[] =>
  [...transfer.items]
    .filter((item) => item.kind === 'file' && !item.webkitGetAsEntry()?.isDirectory)
    .flatMap((item) => item.getAsFile() ?? [])

/** True while files are held over the zone. */
export function useFileDrop(zone: HTMLElement | null, onDrop: (files: File[]) => void): boolean {
  const [isOver, setOver] = useState(false)
  const latest = useRef(onDrop)
  latest.current = onDrop

  useEffect(() => {
    if (!zone) return
    // Every child that the pointer crosses is entered and left too.
    let depth = 0
    const listening = new AbortController()
    const { signal } = listening
    const leave = () => {
      depth = 0
      setOver(false)
    }
    zone.addEventListener(
      'dragenter',
      (event) => {
        if (!isFileDrag(event.dataTransfer)) return
        event.preventDefault()
        depth++
        setOver(true)
      },
      { signal },
    )
    zone.addEventListener(
      'dragover',
      (event) => {
        if (!isFileDrag(event.dataTransfer)) return
        event.preventDefault()
        event.dataTransfer!.dropEffect = 'copy'
      },
      { signal },
    )
    zone.addEventListener(
      'dragleave',
      () => {
        depth = Math.max(0, depth - 1)
        if (depth === 0) leave()
      },
      { signal },
    )
    zone.addEventListener(
      'drop',
      (event) => {
        leave()
        const files = isFileDrag(event.dataTransfer) ? droppedFiles(event.dataTransfer!) : []
        if (files.length === 0) return
        event.preventDefault()
        latest.current(files)
      },
      { signal },
    )
    return () => {
      listening.abort()
      leave()
    }
  }, [zone])

  return isOver
}
