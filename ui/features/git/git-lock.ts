import { t } from '../../i18n'

let isHeld = false

/** Of what changes a repository, the page does one thing at a time; a second one fails at once. */
export async function withGitOperation<Result>(action: () => Promise<Result>): Promise<Result> {
  if (isHeld) throw new Error(t('conveyor.errors.operationInProgress'))
  isHeld = true
  try {
    return await action()
  } finally {
    isHeld = false
  }
}
