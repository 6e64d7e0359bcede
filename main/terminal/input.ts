import { writeSync } from 'node:fs'
import type { IPty } from '@lydell/node-pty'

const RETRY_MS = 10

/**
 * Answers a function that types. The library's own would hold up the whole application for as long
 * as a program leaves unread what was pasted.
 */
export function typeInto(pty: IPty): (text: string) => void {
  // The package's declarations leave out what its terminals have below them.
  const { _socket: socket, _fd: fd } = pty as unknown as {
    _socket?: { destroyed: boolean }
    _fd: number
  }
  if (process.platform === 'win32' || !socket) return (text) => pty.write(text)
  let waiting = Buffer.alloc(0)
  let timer: NodeJS.Timeout | undefined
  const write = () => {
    timer = undefined
    try {
      // Once closed, the number may stand for anything.
      while (waiting.length > 0 && !socket.destroyed) {
        waiting = waiting.subarray(writeSync(fd, waiting))
      }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EAGAIN') timer = setTimeout(write, RETRY_MS)
      // Nobody is there any more to read it.
      else waiting = Buffer.alloc(0)
    }
  }
  return (text) => {
    waiting = Buffer.concat([waiting, Buffer.from(text)])
    if (!timer) write()
  }
}
