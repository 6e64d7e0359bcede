import { replaceVellAsyncRuns } from '../../../shared/agent/subagent-async-runs'
import {
  tasksFromVellAsyncWidget,
  VELL_ASYNC_WIDGET_KEY,
} from '../../../shared/agent/subagent-widgets'
import type { ExtensionUiRequest } from '../../../shared/types/agent'
import { openExternal } from '../../open-external'
import { returnAnswer } from '../agent/unsent-answers'
import type { GetStore, SetStore } from '../store'

/** What an agent's extension asks of the interface. */
export function handleExtensionRequest(
  set: SetStore,
  get: GetStore,
  request: ExtensionUiRequest,
): void {
  switch (request.method) {
    case 'open_url': {
      const url = request.launchUrl || request.url
      if (url) openExternal(url)
      break
    }
    case 'cancel':
      set(({ extensionUiRequest }) =>
        extensionUiRequest?.id === request.targetId ? { extensionUiRequest: null } : {},
      )
      if (request.targetId) returnAnswer(get, request.targetId)
      break
    case 'setWidget': {
      const snapshot =
        request.widgetKey === VELL_ASYNC_WIDGET_KEY && tasksFromVellAsyncWidget(request.widgetLines)
      if (snapshot) {
        set(({ subagentTasks }) => ({
          subagentTasks: replaceVellAsyncRuns(subagentTasks, snapshot),
        }))
      }
      break
    }
    case 'setStatus':
      set(({ extensionStatuses }) => ({
        extensionStatuses: withStatus(
          extensionStatuses,
          request.statusKey,
          textOf(request.statusText),
        ),
      }))
      break
    case 'notify':
      set({ extensionNotify: withTexts(request) })
      break
    case 'select':
    case 'confirm':
    case 'input':
    case 'editor':
      set({ extensionUiRequest: withTexts(request) })
      break
  }
}

function withStatus(statuses: Record<string, string>, key = 'default', text?: string) {
  if (text) return { ...statuses, [key]: text }
  if (!(key in statuses)) return statuses
  const { [key]: _removed, ...rest } = statuses
  return rest
}

/** Extensions are programs of others: whatever they send in place of a text must not reach the view. */
function withTexts(request: ExtensionUiRequest): ExtensionUiRequest {
  const { title, message, placeholder, prefill, options } = request
  return {
    ...request,
    title: textOf(title),
    message: textOf(message),
    placeholder: textOf(placeholder),
    prefill: textOf(prefill),
    options: Array.isArray(options) ? options.flatMap((option) => textOf(option) ?? []) : undefined,
  }
}

const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : undefined
