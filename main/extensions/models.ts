import { isDeepStrictEqual } from 'node:util'
import { t } from '../../shared/i18n'
import { isAgentEngineKind } from '../../shared/prompts/prompt-outcome'
import { messageOf } from '../../shared/values'
import type { VellRpcManager } from '../agent/run/process-manager'
import { check, isString } from '../base/arguments'
import { handle } from '../base/handle'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import { forgetBuiltinCatalog, readBuiltinModelsReport } from './builtin-models'
import { forgetConfiguredModels } from './configured-models'
import { engineKindOf } from './engine-kind'
import { isModelsConfig, readModelsConfigFile, writeModelsConfigFile } from './models-file'

/** The model and thinking level of the agent in front of the user. */
export function registerModelHandlers({
  getActiveVell,
}: {
  /** Fails when there is no agent in front of the user. */
  getActiveVell(): VellRpcManager
}): void {
  handle('model:set', (provider, modelId) => {
    check(isString(provider), 'provider must be a string')
    check(isString(modelId), 'modelId must be a string')
    return getActiveVell().sendCommand({ type: 'set_model', provider, modelId })
  })
  handle('model:cycle', () => getActiveVell().sendCommand({ type: 'cycle_model' }))
  handle('model:list-available', () =>
    getActiveVell().sendCommand({ type: 'get_available_models' }),
  )
  handle('thinking:set-level', (level) => {
    check(isString(level), 'level must be a string')
    return getActiveVell().sendCommand({ type: 'set_thinking_level', level })
  })
  handle('thinking:cycle-level', () =>
    getActiveVell().sendCommand({ type: 'cycle_thinking_level' }),
  )
}

/** The agents' models file and the models that ship with them. */
export function registerModelsConfigHandlers({
  workspaceManager,
}: {
  workspaceManager: WorkspaceManager
}): void {
  handle('models:read', async () =>
    readModelsConfigFile(await engineKindOf(workspaceManager.getActiveVellManager())),
  )
  handle('models:builtin-read', async (force) => {
    const cwd = workspaceManager.getActiveWorkspace()?.path ?? process.cwd()
    return readBuiltinModelsReport(
      await engineKindOf(workspaceManager.getActiveVellManager()),
      cwd,
      force === true,
    )
  })
  handle('models:write', async (config, engine, basis) => {
    if (!isModelsConfig(config)) return { success: false, error: 'Invalid models config' }
    if (!isAgentEngineKind(engine)) return { success: false, error: 'Invalid models engine' }
    try {
      const read = await readModelsConfigFile(engine)
      if (read.error !== undefined || !isDeepStrictEqual(read.config, basis)) {
        const error = t('models.writeFailure.changedOnDisk', { file: read.location.name })
        return { success: false, error, isOutdated: true }
      }
      await writeModelsConfigFile(config, engine)
    } catch (error) {
      return { success: false, error: messageOf(error) }
    }
    forgetConfiguredModels(engine)
    forgetBuiltinCatalog()
    return { success: true }
  })
}
