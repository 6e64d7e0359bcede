import { join } from 'node:path'
import type { AgentEngineKind } from '../../shared/types/agent'
import type { McpServerInfo } from '../../shared/types/extensions'
import { isRecord, toText } from '../../shared/values'
import { homeOf } from '../agent/find/probes'
import { readJsonRecord } from '../base/outside-file'

/** A file that means harm holds more; each one is a row to draw. */
const MAX_LISTED = 1000

type Source = McpServerInfo['source']

/** An agent's own files below a folder; the configured engine's come first. */
function agentFiles(engine: AgentEngineKind, vellDir: string, qorDir: string): string[] {
  const vell = [join(vellDir, 'settings.json')]
  const qor = [join(qorDir, 'mcp.json'), join(qorDir, '.mcp.json')]
  return engine === 'qor' ? [...qor, ...vell] : [...vell, ...qor]
}

const otherToolsFiles = (home: string): string[] => [
  join(home, '.config', 'claude', 'claude_desktop_config.json'),
  join(home, '.cursor', 'mcp.json'),
  join(home, '.codeium', 'mcp.json'),
]

/** Without the environment: it may hold keys, and nobody here needs them. */
function toRows(servers: unknown, source: Source): McpServerInfo[] {
  return Object.entries(isRecord(servers) ? servers : {})
    .slice(0, MAX_LISTED)
    .flatMap(([name, server]) =>
      isRecord(server)
        ? {
            name,
            command: toText(server.command),
            args: Array.isArray(server.args) ? server.args.map(toText) : [],
            source,
            status: 'configured',
          }
        : [],
    )
}

async function collectMcpServers(paths: string[], source: Source): Promise<McpServerInfo[]> {
  const configs = await Promise.all(paths.map(readJsonRecord))
  return configs.flatMap(({ mcpServers, mcp }) =>
    toRows(mcpServers ?? (isRecord(mcp) ? mcp.servers : undefined), source),
  )
}

/** The servers that the agents and three other tools are set up with; none is started. */
export async function listMcpServers(
  engine: AgentEngineKind,
  workspacePath: string | null,
  home = homeOf(process),
): Promise<McpServerInfo[]> {
  const own = agentFiles(engine, join(home, '.vell', 'agent'), join(home, '.qor', 'agent'))
  const project = workspacePath
    ? agentFiles(engine, join(workspacePath, '.vell'), join(workspacePath, '.qor'))
    : []
  const others = await Promise.all(otherToolsFiles(home).map(readJsonRecord))
  const rows = [
    ...(await collectMcpServers(own, 'global')),
    ...(await collectMcpServers(project, 'project')),
    ...others.flatMap(({ mcpServers }) => toRows(mcpServers, 'global')),
  ]
  const byName = new Map<string, McpServerInfo>()
  for (const row of rows) {
    const known = byName.get(row.name)
    if (!known || (known.source === 'global' && row.source === 'project')) byName.set(row.name, row)
  }
  return [...byName.values()]
}
