import { pathToFileURL } from 'node:url'
import { ipcMain } from 'electron'
import { expect, test } from 'vitest'
import { CodedError, readBridgeError } from '../../shared/bridge/coded-error'
import { currentRequest } from './current-request'
import { handle, holdRequests } from './handle'
import { pageSource } from './trusted-sender'

/** The request as the shell hands it over, which only the shell itself can start. */
const { invoke } = ipcMain as unknown as {
  invoke(event: unknown, channel: string, args: unknown[]): Promise<unknown>
}
const ownPage = pathToFileURL(pageSource().indexFile).href
const request = (channel: string, url: string | null, ...args: unknown[]) =>
  invoke.call(ipcMain, { senderFrame: url === null ? null : { url } }, channel, args)

test('of a failure only the message reaches the page', async () => {
  handle('mcp:servers-list', () => {
    throw new RangeError('too far')
  })
  const failure = await request('mcp:servers-list', ownPage).catch(String)
  expect(failure).toBe('Error: too far')
})

test('a failure with a code keeps it, apart from what the user reads', async () => {
  handle('vell:abort', () => {
    throw new CodedError('AGENT_NOT_RUNNING', '未在运行')
  })
  const failure = await request('vell:abort', ownPage).catch(String)
  expect(readBridgeError(`Error invoking remote method 'vell:abort': ${failure}`)).toEqual({
    code: 'AGENT_NOT_RUNNING',
    message: '未在运行',
  })
})

test('held requests wait, others go on', async () => {
  const answered: string[] = []
  for (const channel of ['notes:list', 'workspace:list'] as const) {
    handle(channel, () => {
      answered.push(channel)
      return []
    })
  }
  let release = () => {}
  holdRequests(new Promise<void>((resolve) => (release = resolve)), ['workspace:list'])
  const notes = request('notes:list', ownPage)
  await request('workspace:list', ownPage)
  expect(answered).toEqual(['workspace:list'])
  release()
  await notes
  await request('notes:list', ownPage)
  expect(answered).toEqual(['workspace:list', 'notes:list', 'notes:list'])
})

test('what a request leaves running is not part of it', async () => {
  let later = Promise.resolve<object | undefined>({})
  handle('skills:list', () => {
    later = new Promise((resolve) => setTimeout(() => resolve(currentRequest())))
    return currentRequest() ? [] : Promise.reject(new Error('no request'))
  })
  expect(await request('skills:list', ownPage)).toEqual([])
  expect(await later).toBeUndefined()
})

test('our page gets an answer, a stranger none', async () => {
  const asked: unknown[] = []
  handle('skills:read', (path) => {
    asked.push(path)
    return 'text'
  })
  expect(await request('skills:read', ownPage, '/a')).toBe('text')
  for (const stranger of ['https://example.org/', null]) {
    await expect(request('skills:read', stranger, '/b')).rejects.toThrow('Unauthorized IPC sender')
  }
  expect(asked).toEqual(['/a'])
})
