import type { GitConveyorStatus, TrustRequest } from '../../shared/types/git'
import { getGitConveyorStatus, NOT_A_REPOSITORY_STATUS } from './conveyor-status'
import { UntrustedRepositoryError } from './repository-trust'
import { readGitBranch, readStagedDiff, readUnstagedDiff } from './working-changes'

/** For a view that could not read the changes: null unless trusting the folder would help. */
export async function findTrustRequest(folder: string): Promise<TrustRequest | null> {
  for (const read of [getGitConveyorStatus, readUnstagedDiff, readStagedDiff]) {
    try {
      await read(folder)
    } catch (error) {
      if (error instanceof UntrustedRepositoryError) return { folder, reason: error.message }
    }
  }
  return null
}

/** To name the branch takes no trust. */
export async function readShownStatus(folder: string): Promise<GitConveyorStatus> {
  try {
    return await getGitConveyorStatus(folder)
  } catch (error) {
    if (!(error instanceof UntrustedRepositoryError)) throw error
    const branch = await readGitBranch(folder)
    return { ...NOT_A_REPOSITORY_STATUS, folder, branch, untrusted: error.message }
  }
}
