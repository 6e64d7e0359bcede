import { userInfo } from 'node:os'
import { app, protocol } from 'electron'
import { forgetFileThreads } from '../../bin/file-threads.js'
import { VOICE_PROTOCOL_SCHEME } from '../../shared/settings/voice-models'
import { getGuiDataPath } from '../base/data-dir'
import { applyVoiceGpuSwitches, readVoiceDeviceSync } from '../voice/gpu-switches'
import { dataDirectory, fixDataDirectory } from './data-directory'
import { waitForEndingInstance } from './ending-instance'
import { giveUp } from './give-up'

// Only what must be settled before the shell is ready: it opens while the rest still loads. Switches
// for its command line and schemes that the page may use belong here too; nothing that reads texts.

forgetFileThreads(process.env)
// Without one, sessions would end up in the folders that agents work in.
if (!process.env.HOME && !process.env.USERPROFILE) process.env.HOME = userInfo().homedir
app.setName('Vell-Corvane')
if (process.platform === 'win32') app.setAppUserModelId('org.vellcorvane.desktop')

function prepareDictation(): void {
  const device = readVoiceDeviceSync(getGuiDataPath('settings.json'))
  applyVoiceGpuSwitches(app.commandLine, process.platform, device)
  protocol.registerSchemesAsPrivileged([
    {
      scheme: VOICE_PROTOCOL_SCHEME,
      privileges: {
        standard: true,
        secure: true,
        supportFetchAPI: true,
        corsEnabled: true,
        stream: true,
      },
    },
  ])
}

try {
  waitForEndingInstance(dataDirectory())
  if (app.requestSingleInstanceLock()) {
    const { isExternal } = fixDataDirectory()
    prepareDictation()
    import('./index').then(({ run }) => run(isExternal)).catch(giveUp)
  } else {
    app.quit()
  }
} catch (error) {
  // Such as a disk that is full or can't be written to.
  giveUp(error)
}
