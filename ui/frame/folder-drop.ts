import { useEffect, useState } from 'react'
import { useAppStore } from '../store'

/** Whether a folder may be dropped on the window right now; a dropped one opens as a workspace. */
export function useFolderDrop(): boolean {
  const [isDraggingFolder, setDraggingFolder] = useState(false)

  useEffect(() => {
    const listening = new AbortController()
    const { signal } = listening
    let isOpening = false
    let isFree = false

    /** Null for a drag without files; else whether an element has taken it for itself. */
    function accept(event: DragEvent): { isClaimed: boolean } | null {
      if (!event.dataTransfer?.types.includes('Files')) return null
      const isClaimed = event.defaultPrevented
      event.preventDefault()
      return { isClaimed }
    }

    const onOver = (event: DragEvent) => {
      const drag = accept(event)
      if (!drag) return
      isFree = !drag.isClaimed
      setDraggingFolder(isFree)
      if (!drag.isClaimed) event.dataTransfer!.dropEffect = 'copy'
    }
    const onLeave = ({ relatedTarget }: DragEvent) => {
      // From one element to another, the drag is still over the window.
      if (!relatedTarget) setDraggingFolder(false)
    }
    const onDrop = async (event: DragEvent) => {
      const drag = accept(event)
      if (!drag) return
      setDraggingFolder(false)
      // Who claims only the drop refuses it: the file editor wants no files.
      if ((drag.isClaimed && !isFree) || isOpening) return
      const { getPathForFile } = window.vellDesktop.system
      const paths = droppedFolderCandidates(event.dataTransfer!, getPathForFile)
      if (paths.length === 0) return
      isOpening = true
      try {
        await openFirstDroppedFolder(paths)
      } finally {
        isOpening = false
      }
    }

    window.addEventListener('dragenter', onOver, { signal })
    window.addEventListener('dragover', onOver, { signal })
    window.addEventListener('dragleave', onLeave, { signal })
    window.addEventListener('drop', (event) => void onDrop(event), { signal })
    return () => listening.abort()
  }, [])

  return isDraggingFolder
}

/** The folders of a drop, then whatever else may be one; all before the drop's data is gone. */
export function droppedFolderCandidates(
  { items }: Pick<DataTransfer, 'items'>,
  getPathForFile: (file: File) => string,
): string[] {
  const folders: string[] = []
  const undetermined: string[] = []
  for (const item of items ?? []) {
    if (item.kind !== 'file') continue
    const entry = item.webkitGetAsEntry?.()
    if (entry && !entry.isDirectory) continue
    const file = item.getAsFile()
    const path = file && getPathForFile(file)
    if (path) (entry ? folders : undetermined).push(path)
  }
  return [...folders, ...undetermined]
}

/** Without a folder among them, the chat says that the first is none. */
export async function openFirstDroppedFolder(paths: string[]): Promise<void> {
  const { openFolderAsWorkspace } = useAppStore.getState()
  const { pathKind } = window.vellDesktop.system
  for (const path of paths) {
    const kind = await pathKind(path).catch(() => null)
    if (!kind?.exists || !kind.isDirectory) continue
    await openFolderAsWorkspace(path)
    return
  }
  if (paths[0]) await openFolderAsWorkspace(paths[0])
}
