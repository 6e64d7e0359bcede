import { safeStorage } from 'electron'

export interface Sealer {
  /** Null where the system keeps no secrets. */
  seal(text: string): Promise<Buffer | null>
  unseal(sealed: Buffer): Promise<string>
}

/** The basic backend of Linux scrambles with a key that everybody knows. */
async function isAvailable(): Promise<boolean> {
  if (!(await safeStorage.isAsyncEncryptionAvailable())) return false
  return process.platform !== 'linux' || safeStorage.getSelectedStorageBackend() !== 'basic_text'
}

/** Seals a short secret so that only the same user on the same machine can read it. */
export const credentialStorage: Sealer = {
  seal: async (text) => ((await isAvailable()) ? safeStorage.encryptStringAsync(text) : null),
  unseal: async (sealed) => (await safeStorage.decryptStringAsync(sealed)).result,
}
