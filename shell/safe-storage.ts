import type { SafeStorage } from 'electron'

const SERVICE = 'Vell-Corvane Safe Storage'
const KEYRING_TIMEOUT_MS = 10_000
const ALGORITHM = 'aes-256-gcm'
const IV_BYTES = 12
const TAG_BYTES = 16

// Loaded when first asked for: most runs never are, and a start waits for what stands above.
const loadCrypto = () => import('node:crypto')

async function readKey(): Promise<Buffer> {
  const [{ AsyncEntry }, { randomBytes }] = await Promise.all([
    import('@napi-rs/keyring'),
    loadCrypto(),
  ])
  const entry = new AsyncEntry(SERVICE, 'key')
  const stored = await entry.getPassword(AbortSignal.timeout(KEYRING_TIMEOUT_MS))
  if (stored) return Buffer.from(stored, 'base64')
  const key = randomBytes(32)
  await entry.setPassword(key.toString('base64'), AbortSignal.timeout(KEYRING_TIMEOUT_MS))
  return key
}

let key: Promise<Buffer> | undefined

function keyringKey(): Promise<Buffer> {
  key ??= readKey().catch((error) => {
    // The keyring may be unlocked later.
    key = undefined
    throw error
  })
  return key
}

/** Seals with a key that lies in the system's keyring. Without one nothing is sealed. */
export const safeStorage = {
  isAsyncEncryptionAvailable: () =>
    keyringKey().then(
      () => true,
      () => false,
    ),

  async encryptStringAsync(plainText) {
    const { createCipheriv, randomBytes } = await loadCrypto()
    const iv = randomBytes(IV_BYTES)
    const cipher = createCipheriv(ALGORITHM, await keyringKey(), iv)
    const sealed = Buffer.concat([cipher.update(plainText, 'utf8'), cipher.final()])
    return Buffer.concat([iv, cipher.getAuthTag(), sealed])
  },

  async decryptStringAsync(encrypted) {
    const { createDecipheriv } = await loadCrypto()
    const body = IV_BYTES + TAG_BYTES
    const decipher = createDecipheriv(
      ALGORITHM,
      await keyringKey(),
      encrypted.subarray(0, IV_BYTES),
    )
    decipher.setAuthTag(encrypted.subarray(IV_BYTES, body))
    const result = decipher.update(encrypted.subarray(body), undefined, 'utf8')
    return { result: result + decipher.final('utf8'), shouldReEncrypt: false }
  },

  getSelectedStorageBackend: () => (process.platform === 'linux' ? 'gnome_libsecret' : 'unknown'),
} satisfies Partial<SafeStorage>
