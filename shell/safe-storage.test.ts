import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'

const isThere = (program: string) => {
  try {
    execFileSync('which', [program])
    return true
  } catch {
    return false
  }
}
const canRun = ['dbus-run-session', 'gnome-keyring-daemon'].every(isThere)

/** Runs in a session with a keyring of its own, each time as a new process. */
function inSession(home: string, script: string): string {
  const module = join(import.meta.dirname, 'safe-storage.ts')
  const program = `import { safeStorage } from ${JSON.stringify(module)}; ${script}`
  const unlock = 'echo secret | gnome-keyring-daemon --unlock --components=secrets >/dev/null; '
  return execFileSync(
    'dbus-run-session',
    [
      '--',
      'sh',
      '-c',
      `${unlock} exec "$0" --import tsx --input-type=module -e "$1"`,
      process.execPath,
      program,
    ],
    {
      encoding: 'utf8',
      env: { ...process.env, HOME: home, XDG_DATA_HOME: home, XDG_RUNTIME_DIR: home },
    },
  ).trim()
}

test.skipIf(!canRun)('what one run seals with the keyring, the next one reads', () => {
  const home = mkdtempSync(join(tmpdir(), 'keyring-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const sealed = inSession(
    home,
    `console.log((await safeStorage.encryptStringAsync('vk-1')).toString('base64'))`,
  )
  expect(Buffer.from(sealed, 'base64').includes('vk-1')).toBe(false)
  const read = `(await safeStorage.decryptStringAsync(Buffer.from('${sealed}', 'base64'))).result`
  expect(inSession(home, `console.log(${read})`)).toBe('vk-1')
})

const keyring = vi.hoisted(() => ({ isLocked: false, password: undefined as string | undefined }))
vi.mock('@napi-rs/keyring', () => ({
  AsyncEntry: class {
    async getPassword() {
      if (keyring.isLocked) throw new Error('The keyring is locked')
      return keyring.password
    }
    async setPassword(password: string) {
      keyring.password = password
    }
  },
}))

async function nextRun() {
  vi.resetModules()
  return (await import('./safe-storage')).safeStorage
}

test('a secret is sealed once the keyring is unlocked, and opens only whole and with its key', async () => {
  const first = await nextRun()
  keyring.isLocked = true
  expect(await first.isAsyncEncryptionAvailable()).toBe(false)
  await expect(first.encryptStringAsync('vk-secret')).rejects.toThrow('locked')
  keyring.isLocked = false
  const sealed = await first.encryptStringAsync('vk-secret')
  expect(sealed.includes('vk-secret')).toBe(false)
  expect(await first.encryptStringAsync('vk-secret')).not.toEqual(sealed)

  const second = await nextRun()
  expect((await second.decryptStringAsync(sealed)).result).toBe('vk-secret')
  await expect(second.decryptStringAsync(sealed.subarray(0, -1))).rejects.toThrow()
  keyring.password = undefined
  await expect((await nextRun()).decryptStringAsync(sealed)).rejects.toThrow()
})
