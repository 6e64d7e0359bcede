import { useEffect, useState } from 'react'
import type { ConfiguredModel, SkillInfo } from '../../../../shared/types/extensions'
import { formatIpcError } from '../../../failures'
import { useAppStore } from '../../../store'

interface RoleSurroundings {
  /** Null until they are known, which a failure prevents. */
  skills: SkillInfo[] | null
  skillsFailure: string | null
  /** Null when they can't be read. */
  models: ConfiguredModel[] | null | undefined
  /** Of the team settings. */
  style: string
}

/** What a role can choose from in this workspace. Whatever can't be had hides nothing else. */
export function useRoleSurroundings(): RoleSurroundings {
  const workspaceId = useAppStore((state) => state.activeWorkspace?.id)
  const [found, setFound] = useState<RoleSurroundings>({
    skills: null,
    skillsFailure: null,
    models: undefined,
    style: 'normal',
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: each has skills and models of its own
  useEffect(() => {
    let isCurrent = true
    const { skills, teamRoles, team } = window.vellDesktop
    const add = (part: Partial<RoleSurroundings>) => {
      if (isCurrent) setFound((before) => ({ ...before, ...part }))
    }
    skills.list().then(
      (listed) => add({ skills: listed, skillsFailure: null }),
      (error) => add({ skills: null, skillsFailure: formatIpcError(error) }),
    )
    teamRoles.listModels().then(
      (models) => add({ models }),
      () => add({ models: null }),
    )
    team.get().then(
      ({ settings }) => add({ style: settings.style || 'normal' }),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [workspaceId])
  return found
}
