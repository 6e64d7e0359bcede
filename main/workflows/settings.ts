import { inTurn } from '../../shared/in-turn'
import { parseRecord } from '../../shared/values'
import { readIfThere } from '../base/exists'
import { setAsideSync, writeStoreFile } from '../base/store-file'
import { workflowSettingsPath } from './projects/folders'

const inOrder = inTurn()

/** The file is the extension's: all else in it stays as it is. */
export const setWorkflowPersistence = (enabled: boolean): Promise<void> =>
  inOrder(async () => {
    const path = workflowSettingsPath()
    const text = await readIfThere(path)
    const settings = text === null ? {} : parseRecord(text)
    if (!settings) setAsideSync(path)
    const changed = { ...settings, persistAgentSessions: enabled }
    await writeStoreFile(path, `${JSON.stringify(changed, null, 2)}\n`)
  })
