import { expect, test } from 'vitest'
import type { AgentInstallInfo } from '../../shared/types/agent'
import { t } from '../i18n'
import { agentStateText } from './labels'

const installed: AgentInstallInfo = {
  engine: 'vell',
  found: true,
  script: '/bin/vell',
  source: 'path',
  rejectedOverride: null,
  version: '1.2.0',
}

test.each([
  ['stopped', 'vell', null, 'Vell stopped'],
  ['stopped', 'vell', installed, 'Vell 1.2.0 stopped'],
  ['running', 'qor', installed, 'QOR running (PID: 7)'],
  ['running', 'vell', { ...installed, found: false }, 'Vell not detected'],
] as const)('an agent that is %s', (vellStatus, vellEngine, agentInstallInfo, text) => {
  expect(agentStateText({ vellStatus, vellPid: 7, vellEngine, agentInstallInfo }, t)).toBe(text)
})
