import type { TestContext } from 'vitest'
import { detectVellInstallations } from '../../main/agent/find/cli'

/** Where the test leaves no agent of its own, the application would start the user's. */
export async function needsNoAgentElsewhere({ skip }: TestContext): Promise<void> {
  skip((await detectVellInstallations()).length > 0, 'an agent is installed on this machine')
}
