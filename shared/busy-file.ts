/** About a second in all. */
const PAUSES_MS = [10, 20, 40, 80, 150, 300, 400]

/** Windows refuses to rename a file while a virus scanner or an agent has it open. */
const isBusy = (error: unknown): boolean =>
  process.platform === 'win32' &&
  ['EPERM', 'EACCES', 'EBUSY'].includes((error as { code?: string }).code ?? '')

export async function retryWhileBusy(rename: () => Promise<void>): Promise<void> {
  for (const pause of PAUSES_MS) {
    try {
      return await rename()
    } catch (error) {
      if (!isBusy(error)) throw error
      await new Promise((resolve) => setTimeout(resolve, pause))
    }
  }
  return rename()
}

export function retryWhileBusySync(rename: () => void): void {
  for (const pause of PAUSES_MS) {
    try {
      rename()
      return
    } catch (error) {
      if (!isBusy(error)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause)
    }
  }
  rename()
}
