import { t } from '../../shared/i18n'
import { inTurn } from '../../shared/in-turn'
import { isAppEnding } from '../base/lifetime'

const afterOthers = inTurn()

/**
 * Every install, update and removal of an agent's packages runs in here, one at a time: side by side
 * in one folder they lose each other's packages without an error.
 */
export const changePackages = <Result>(change: () => Promise<Result>): Promise<Result> =>
  afterOthers(() => {
    // Whatever waited until the application quits would be left half done.
    if (isAppEnding()) throw new Error(t('errors.packages.quitting'))
    return change()
  })
