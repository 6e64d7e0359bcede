import { rmSync } from 'node:fs'
import { parseRecord } from '../../../shared/values'
import { getGuiDataPath } from '../../base/data-dir'
import { readOutsideFile } from '../../base/outside-file'
import { writeStoreFile } from '../../base/store-file'

const noteFile = () => getGuiDataPath('package-change.json')
const forget = () => rmSync(noteFile(), { force: true })

/** Leaves a note as long as the work goes on: one that the next start finds is of a change that was killed. */
export async function withNote<Result>(
  change: object,
  work: () => Promise<Result>,
): Promise<Result> {
  // Without the note the work is no worse.
  await writeStoreFile(noteFile(), JSON.stringify(change)).catch(() => {})
  try {
    return await work()
  } finally {
    forget()
  }
}

/** Answers the note once. */
export async function takeNote(): Promise<Record<string, unknown> | null> {
  const text = await readOutsideFile(noteFile()).catch(() => null)
  if (text === null) return null
  forget()
  return parseRecord(text)
}
