/*
 * Shows the installed skills as a searchable list beside the details of the one that is picked.
 * Skills and groups come from the app store, while the picked name, the query and a group that
 * still lacks a name are local state. The toolbar, the tip and the details all open the same name
 * input, and its submit runs createGroup, which hands the change back to the store.
 */
import './skills.css'
import { FolderPlus, RefreshCw, Sparkles } from 'lucide-react'
import { useEffect, useState } from 'react'
import { IconButton } from '../../controls/icon-button'
import { SearchField } from '../../controls/search-field'
import { useTranslation } from '../../i18n'
import { addSkillGroup, assignSkillToGroup } from '../../model/skills/skill-groups'
import { useAppStore } from '../../store'
import { settingOf } from '../../store/settings/setting'
import { SkillDetails } from './skill-details'
import { SkillGroupNameInput } from './skill-group-name-input'
import { SkillList } from './skill-list'

/** A group that waits for its name, and the skill that it is made for, if any. */
interface NewGroup {
  /**
   * Null when the group was asked for from the toolbar or the tip; from the details it is the name
   * of the skill that createGroup puts into the new group.
   */
  skill: string | null
}

/** What the agent knows how to do, sorted as the user likes it. */
export function SkillsPanel() {
  const { t } = useTranslation()
  const skills = useAppStore((state) => state.installedSkills)
  const groups = useAppStore((state) => settingOf(state, 'skillGroups'))
  const workspaceId = useAppStore((state) => state.activeWorkspace?.id)
  const engine = useAppStore((state) => state.vellEngine)
  const [selectedName, setSelectedName] = useState<string | null>(null)
  const [query, setQuery] = useState('')
  const [newGroup, setNewGroup] = useState<NewGroup | null>(null)
  const askForGroup = () => setNewGroup({ skill: null })
  // Looked up by name on each render, so the pick outlives a reload that replaces the skill
  // objects. When the name is gone from the list this is undefined, and the prompt takes the place
  // of the details.
  const selected = skills.find((skill) => skill.name === selectedName)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each has skills of its own
  useEffect(() => {
    // Neither dependency is read here; they are listed so that a change of either loads the skills
    // again, besides the load on mount.
    void useAppStore.getState().loadSkills()
  }, [workspaceId, engine])

  function createGroup(name: string) {
    const skill = newGroup?.skill ?? null
    // Made once, outside the updater, so that the group and the assignment share one id however
    // often the updater runs.
    const id = crypto.randomUUID()
    setNewGroup(null)
    void useAppStore.getState().updateSkillGroups((before) => {
      // The assignment builds on the result of the addition, because the groups in before don't
      // hold the new id yet.
      const after = addSkillGroup(before, id, name)
      return skill === null ? after : assignSkillToGroup(after, skill, id)
    })
  }

  // The tip needs skills to sort, no groups, no open name input and a blank query, where spaces
  // alone count as blank. The details are keyed by name, so another pick mounts them afresh and no
  // local state carries over from one skill to the next.
  return (
    <section className="skills" aria-label={t('common.skills')}>
      <div className="skills-side">
        <header>
          <Sparkles />
          <h1>{t('common.skills')}</h1>
          <span className="badge">{skills.length}</span>
          <IconButton
            title={t('common.refresh')}
            label={t('skills.refreshAriaLabel')}
            onClick={() => useAppStore.getState().loadSkills()}
          >
            <RefreshCw />
          </IconButton>
        </header>
        <div className="skills-toolbar">
          <SearchField
            placeholder={t('skills.groups.searchPlaceholder')}
            query={query}
            onQuery={setQuery}
          />
          <IconButton title={t('skills.groups.newGroup')} onClick={askForGroup}>
            <FolderPlus />
          </IconButton>
        </div>
        <div className="skills-list">
          {newGroup && (
            <SkillGroupNameInput
              initialName=""
              onSubmit={createGroup}
              onCancel={() => setNewGroup(null)}
            />
          )}
          {groups.length === 0 && !newGroup && !query.trim() && skills.length > 0 && (
            <p className="skills-tip muted small">
              {t('skills.groups.tip')}
              <button type="button" onClick={askForGroup}>
                {t('skills.groups.newGroup')}
              </button>
            </p>
          )}
          <SkillList
            skills={skills}
            groups={groups}
            query={query}
            selectedName={selectedName}
            onSelect={setSelectedName}
          />
        </div>
      </div>
      {selected ? (
        <SkillDetails
          key={selected.name}
          skill={selected}
          groups={groups}
          onNewGroup={() => setNewGroup({ skill: selected.name })}
        />
      ) : (
        <p className="skills-hint muted">{t('skills.selectPrompt')}</p>
      )}
    </section>
  )
}
