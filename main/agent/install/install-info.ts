/*
 * Tells the settings screen which agent is in use, where it came from and its version. The reader
 * resolves the agent on each call but remembers the last result, since learning the version means
 * running the agent. Its dependencies are passed in, so the clock and the probe can be replaced.
 */
import type { AgentInstallInfo, CliRunResult } from '../../../shared/types/agent'
import { getVellCli, getVellResolution, type VellCli } from '../find/cli'
import type { VellResolution } from '../find/executable'
import { runVellCli } from '../run/one-shot'
import { awaitVellAgentInstalled } from './shipped-release'

const AGENT_INFO_PROBE_TIMEOUT_MS = 10_000
const AGENT_INFO_CACHE_TTL_MS = 60_000

/**
 * `1.4.0\nmore` gives `1.4.0`, and blank output gives null.
 */
export const extractVersionLine = (output: string): string | null =>
  output.trim().split('\n')[0]!.trim() || null

function buildAgentInstallInfo(
  cli: VellCli,
  { source, rejectedOverride }: VellResolution,
  probe: CliRunResult | null,
): AgentInstallInfo {
  const { kind: engine, found, script } = cli
  // A failed probe leaves the version null while the rest is still reported.
  const version = found && probe?.success ? extractVersionLine(probe.output) : null
  return { engine, found, script, source, rejectedOverride, version }
}

interface ReaderDeps {
  resolve(): Promise<{ cli: VellCli; resolution: VellResolution }>
  probeVersion(cwd: string): Promise<CliRunResult>
  now?: () => number
}

/** Reads what the settings screen shows of the agent; asks an unchanged agent for its version once a minute. */
export function createAgentInstallInfoReader({
  resolve,
  probeVersion,
  now = Date.now,
}: ReaderDeps) {
  let cached: { key: string; at: number; value: AgentInstallInfo } | undefined
  return async (cwd: string): Promise<AgentInstallInfo> => {
    const { cli, resolution } = await resolve()
    // The working folder is not part of the key, so an answer obtained in one folder also serves
    // another.
    const key = [cli.kind, cli.script.toLowerCase(), cli.found, resolution.source].join('|')
    // A result aged 59,999 ms is reused, one aged 60,000 ms is not. Results without a version are
    // kept just as long.
    if (cached?.key === key && now() - cached.at < AGENT_INFO_CACHE_TTL_MS) return cached.value
    const value = buildAgentInstallInfo(cli, resolution, cli.found ? await probeVersion(cwd) : null)
    // Timed after the probe, so a slow run does not shorten the minute. If the probe throws, the
    // earlier entry stays.
    cached = { key, at: now(), value }
    return value
  }
}

export const getAgentInstallInfo = createAgentInstallInfoReader({
  resolve: async () => {
    // At a first start there is none until ours is unpacked.
    await awaitVellAgentInstalled()
    return { cli: await getVellCli(), resolution: await getVellResolution() }
  },
  probeVersion: (cwd) => runVellCli(['--version'], cwd, AGENT_INFO_PROBE_TIMEOUT_MS),
})
