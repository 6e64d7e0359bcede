import { readFile, rm } from 'node:fs/promises'
import { inTurn } from '../../../shared/in-turn'
import { isString } from '../../base/arguments'
import { getGuiDataPath } from '../../base/data-dir'
import { linkedFile } from '../../base/linked-file'
import { writeStoreFile } from '../../base/store-file'
import { credentialStorage, type Sealer } from './credential-storage'

export const VERDANE_API_KEY_ENV = 'VERDANE_API_KEY'
const MAX_VERDANE_API_KEY_LENGTH = 512
const API_KEY_PATTERN = /^[!-~]+$/
const VERDANE_KEY_FILE = 'verdane-api-key'
const OWNER_ONLY_MODE = 0o600
/** Its space can stand in no key. */
const SEALED_PREFIX = 'sealed '

export function normalizeVerdaneApiKey(raw: unknown): string | null {
  const key = isString(raw) ? raw.trim() : ''
  return key.length <= MAX_VERDANE_API_KEY_LENGTH && API_KEY_PATTERN.test(key) ? key : null
}

export class VerdaneKeyStore {
  private cached: string | null = null
  private readonly inTurn = inTurn()

  constructor(
    private readonly resolvePath: () => string,
    private readonly sealer: Sealer = credentialStorage,
  ) {}

  getSavedKey(): Promise<string | null> {
    return this.inTurn(async () => {
      this.cached ??= await this.readFromDisk()
      return this.cached
    })
  }

  private async readFromDisk(): Promise<string | null> {
    try {
      const text = await readFile(this.resolvePath(), 'utf8')
      if (!text.startsWith(SEALED_PREFIX)) return normalizeVerdaneApiKey(text)
      const sealed = Buffer.from(text.slice(SEALED_PREFIX.length), 'base64')
      return normalizeVerdaneApiKey(await this.sealer.unseal(sealed))
    } catch {
      return null
    }
  }

  /** False when that is no key; nothing is written then. */
  async save(raw: unknown): Promise<boolean> {
    const key = normalizeVerdaneApiKey(raw)
    if (!key) return false
    await this.inTurn(async () => {
      const sealed = await this.sealer.seal(key)
      const content = sealed ? `${SEALED_PREFIX}${sealed.toString('base64')}` : key
      await writeStoreFile(this.resolvePath(), `${content}\n`, { mode: OWNER_ONLY_MODE })
      this.cached = key
    })
    return true
  }

  clear(): Promise<void> {
    return this.inTurn(async () => {
      await rm(await linkedFile(this.resolvePath()), { force: true })
      this.cached = null
    })
  }
}

export const verdaneKeyStore = new VerdaneKeyStore(() => getGuiDataPath(VERDANE_KEY_FILE))

/** A key that the application was started with goes before the saved one. */
export const verdaneKeyEnv = (
  savedKey: string | null,
  inherited: NodeJS.ProcessEnv,
): Record<string, string> =>
  savedKey && !inherited[VERDANE_API_KEY_ENV] ? { [VERDANE_API_KEY_ENV]: savedKey } : {}
