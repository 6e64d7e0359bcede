import { realpathSync } from 'node:fs'
import { basename } from 'node:path'
import { onTestFinished, vi } from 'vitest'

/**
 * Until the test ends, our code takes this system for Windows. `shortNames` are further names of
 * files, each with the path that it stands for.
 */
export function imitateWindows(shortNames: Record<string, string> = {}): void {
  const { native } = realpathSync
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
  const realPath = vi
    .spyOn(realpathSync, 'native')
    .mockImplementation((path) => shortNames[basename(String(path))] ?? native(path))
  onTestFinished(() => {
    platform.mockRestore()
    realPath.mockRestore()
  })
}
