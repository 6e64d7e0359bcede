import type { AutoTagCandidate } from '../../../shared/types/sessions'
import { isRecord } from '../../../shared/values'
import { check, isString, parseStringArray } from '../../base/arguments'
import { handle } from '../../base/handle'
import { SESSION_FILE_EXTENSION } from '../session-folders'
import { isWithinSessionRoots } from '../session-roots'
import type { SessionTagManager } from './session-tags'

function checkId(sessionId: unknown): asserts sessionId is string {
  check(isString(sessionId), 'sessionId must be a string')
}

const isCandidate = (value: unknown): value is AutoTagCandidate =>
  isRecord(value) &&
  isString(value.sessionId) &&
  isString(value.path) &&
  value.path.endsWith(SESSION_FILE_EXTENSION) &&
  isWithinSessionRoots(value.path)

export function registerTagHandlers(tags: SessionTagManager): void {
  handle('tag:get', (sessionId) => {
    checkId(sessionId)
    return tags.getTags(sessionId)
  })
  handle('tag:set', async (sessionId, wanted) => {
    checkId(sessionId)
    await tags.setTags(sessionId, parseStringArray(wanted, 'tags'))
    return tags.getTags(sessionId)
  })
  handle('tag:add', (sessionId, tag) => {
    checkId(sessionId)
    check(isString(tag), 'tag must be a string')
    return tags.addTag(sessionId, tag)
  })
  handle('tag:remove', (sessionId, tag) => {
    checkId(sessionId)
    check(isString(tag), 'tag must be a string')
    return tags.removeTag(sessionId, tag)
  })
  handle('tag:get-all', () => tags.getAllTags())
  handle('tag:get-all-used', () => tags.getAllUsedTags())
  handle('tag:auto-get-all', () => tags.getAutoTags())
  handle('tag:auto-ensure', (sessions) => {
    check(Array.isArray(sessions), 'sessions must be an array')
    return tags.ensureAutoTags(sessions.filter(isCandidate))
  })
  handle('tag:auto-remove', (sessionId) => {
    checkId(sessionId)
    return tags.removeAutoTag(sessionId)
  })
}
