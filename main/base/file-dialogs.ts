import { dialog } from 'electron'
import { writeUserFile } from './user-file'

interface FileKind {
  /** Of the dialog. */
  title: string
  /** What the dialog calls such files. */
  name: string
  extension?: string
}

const filtersFor = ({ name, extension = 'json' }: FileKind) => [{ name, extensions: [extension] }]

/** Null when the user has dismissed the dialog. */
export async function chooseFile(kind: FileKind): Promise<string | null> {
  const { canceled, filePaths } = await dialog.showOpenDialog({
    title: kind.title,
    properties: ['openFile'],
    filters: filtersFor(kind),
  })
  return (!canceled && filePaths[0]) || null
}

/** Null when the user has dismissed the dialog. */
export async function chooseExportPath(
  kind: FileKind,
  defaultPath: string,
): Promise<string | null> {
  const { canceled, filePath } = await dialog.showSaveDialog({
    title: kind.title,
    defaultPath,
    filters: filtersFor(kind),
    // On Linux, Electron asks before a file is replaced only if told to.
    properties: ['showOverwriteConfirmation'],
  })
  return (!canceled && filePath) || null
}

/** `what` stands in the log of a failure, which the caller gets too. */
export async function writeExport(path: string, content: string, what: string): Promise<void> {
  try {
    await writeUserFile(path, content)
  } catch (error) {
    console.error(`Failed to write exported ${what} file:`, error)
    throw error
  }
}
