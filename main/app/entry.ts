import { userInfo } from 'node:os'
import { app } from 'electron'
import { dataDirectory, fixDataDirectory } from './data-directory'
import { waitForEndingInstance } from './ending-instance'
import { giveUp } from './give-up'

// Only what must be settled before the shell is ready: it opens while the rest still loads. Switches
// for its command line and schemes that the page may use belong here too; nothing that reads texts.

// Without one, sessions would end up in the folders that agents work in.
if (!process.env.HOME && !process.env.USERPROFILE) process.env.HOME = userInfo().homedir
app.setName('Vell-Corvane')
if (process.platform === 'win32') app.setAppUserModelId('org.vellcorvane.desktop')

try {
  waitForEndingInstance(dataDirectory())
  if (app.requestSingleInstanceLock()) {
    const { isExternal } = fixDataDirectory()
    import('./index').then(({ run }) => run(isExternal)).catch(giveUp)
  } else {
    app.quit()
  }
} catch (error) {
  // Such as a disk that is full or can't be written to.
  giveUp(error)
}
