import type { AgentEngineKind, VellInstallation } from '../../../../shared/types/agent'
import type { AppSettings, EngineSetting } from '../../../../shared/types/settings'

export const AUTO_DETECT = '__auto__'
export const CUSTOM_PATH = '__custom__'
const AUTO_PATH = 'vell'
const QOR_PATH = 'qor'

export type AgentChoice = Pick<AppSettings, 'vellExecutablePath' | 'vellEngine'>

const nameOf = (path: string) => path.trim().toLowerCase()

export const isOwnPath = (path: string): boolean =>
  !['', AUTO_PATH, QOR_PATH].includes(nameOf(path))

/** The entry of the list that stands for a path. */
export function agentSelection(
  path: string,
  isCustom: boolean,
  installations: readonly VellInstallation[],
): string {
  if (isCustom) return CUSTOM_PATH
  if (['', AUTO_PATH].includes(nameOf(path))) return AUTO_DETECT
  if (installations.some((found) => found.path === path)) return path
  const hasQor = installations.some(({ kind }) => kind === 'qor')
  return nameOf(path) === QOR_PATH && !hasQor ? QOR_PATH : CUSTOM_PATH
}

/** What an entry of the list sets; the engine stays where none is given. */
export function choiceFor(
  selection: string,
  installations: readonly VellInstallation[],
): { vellExecutablePath: string; vellEngine?: EngineSetting } {
  if (selection === AUTO_DETECT) return { vellExecutablePath: AUTO_PATH, vellEngine: 'auto' }
  if (selection === CUSTOM_PATH) return { vellExecutablePath: '' }
  return {
    vellExecutablePath: selection,
    vellEngine: engineAt(selection, installations) ?? (selection === QOR_PATH ? 'qor' : 'auto'),
  }
}

export const engineAt = (
  path: string,
  installations: readonly VellInstallation[],
): AgentEngineKind | undefined => installations.find((found) => found.path === path)?.kind
