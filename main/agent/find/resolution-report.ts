/*
 * Formats the outcome of an agent search as a block of console text, combining what the search
 * resolved with how the agent will be run. It only builds the string; printing is left to the
 * caller.
 */
import type { VellResolution } from './executable'

interface Runner {
  node: string
  useNode: boolean
  nodeFound: boolean
  appAsNode: boolean
}

const existence = (exists: boolean) => (exists ? '(exists)' : '(MISSING)')

/** What a search for the configured agent found, for the console of whoever started the application there. */
export function describeResolution(resolution: VellResolution, cli: Runner): string {
  // The file check matters only when Node is used, so an unneeded Node is never shown as missing.
  const nodeState = cli.useNode ? existence(cli.nodeFound) : '(unused)'
  const ownNode = cli.appAsNode ? ' (this app running as Node: no node installed)' : ''
  return [
    '── Vell binary resolution ───────────────────────────',
    `[Vell] Script        : ${resolution.script} ${existence(resolution.found)}`,
    `[Vell] Source        : ${resolution.source}`,
    `[Vell] Uses node     : ${resolution.useNode}`,
    `[Vell] Node binary   : ${cli.node} ${nodeState}${ownNode}`,
    `[Vell] Needs shell   : ${resolution.needsShell}`,
    '─'.repeat(53),
  ].join('\n')
}
