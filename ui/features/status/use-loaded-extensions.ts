import { useState } from 'react'
import type { AgentCommand, McpServerInfo, SkillInfo } from '../../../shared/types/extensions'

export interface LoadedExtensions {
  commands: AgentCommand[]
  skills: SkillInfo[]
  mcpServers: McpServerInfo[]
}

const orNone = <Item>(list: Promise<Item[]>): Promise<Item[]> => list.catch(() => [])

/** What the agent has loaded, as of the last look. */
export function useLoadedExtensions() {
  const [loaded, setLoaded] = useState<LoadedExtensions>({
    commands: [],
    skills: [],
    mcpServers: [],
  })
  const [isLoading, setLoading] = useState(false)

  async function load(): Promise<void> {
    const { vellCommands, skills, mcpServers } = window.vellDesktop
    setLoading(true)
    const [commandList, skillList, serverList] = await Promise.all([
      orNone(vellCommands.list()),
      orNone(skills.list()),
      orNone(mcpServers.list()),
    ])
    setLoaded({ commands: commandList, skills: skillList, mcpServers: serverList })
    setLoading(false)
  }

  return { loaded, isLoading, load }
}
