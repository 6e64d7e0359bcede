import { readSync } from 'node:fs'
import type { Socket } from 'node:net'
import type { IPty } from '@lydell/node-pty'

/** More than the system holds for a reader; whoever still writes is not waited for. */
const MAX_REST_BYTES = 256 * 1024

function readAvailable(fd: number): string {
  const rest = Buffer.alloc(MAX_REST_BYTES)
  let size = 0
  try {
    for (let length = -1; length !== 0 && size < rest.length; size += length) {
      length = readSync(fd, rest, size, rest.length - size, null)
    }
  } catch {
    // Nothing is left, which the system reports as a failure.
  }
  return rest.toString('utf8', 0, size)
}

/**
 * Once a shell has ended, its output may be closed before all of it was read: while it is held up,
 * or when more came at the end than one read takes. So the rest is fetched first, until the
 * answered function is called.
 */
export function readBeforeClose(pty: IPty, take: (data: string) => void): () => void {
  // The package's declarations leave out what its terminals have below them.
  const { _socket: socket, _fd: fd } = pty as unknown as { _socket?: Socket; _fd: number }
  if (process.platform === 'win32' || !socket) return () => {}
  const close = socket.destroy.bind(socket)
  const stop = () => {
    socket.destroy = close
  }
  socket.destroy = (error) => {
    stop()
    // What the stream holds already comes as its usual event.
    while (socket.read() !== null);
    take(readAvailable(fd))
    return close(error)
  }
  return stop
}
