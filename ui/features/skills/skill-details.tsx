import { Play } from 'lucide-react'
import { useEffect, useState } from 'react'
import { isRpcSkillPath } from '../../../shared/extensions/skill-names'
import type { SkillInfo } from '../../../shared/types/extensions'
import type { SkillGroup } from '../../../shared/types/settings'
import { MarkdownRenderer } from '../../chat/markdown/markdown-renderer'
import { invocationToken } from '../../commands/catalogue'
import { useTranslation } from '../../i18n'
import { assignSkillToGroup, skillGroupIdOf } from '../../model/skills/skill-groups'
import { useAppStore } from '../../store'
import { SkillPlace } from './skill-place'

const NO_GROUP_VALUE = ''
const NEW_GROUP_VALUE = 'new-group'
/** Longer than any instructions; such a file shows as it is. */
const MAX_MARKDOWN_LENGTH = 200_000
/** A file with more is none that anybody reads to its end. */
const MAX_SHOWN_LENGTH = 500_000

const FRONT_MATTER = /^\uFEFF?---\r?\n([\s\S]*?)\r?\n---[^\n]*/

/** As Markdown, its lines would run together into a heading. */
const withReadableHead = (text: string) =>
  text.replace(FRONT_MATTER, (_, head: string) => {
    // Longer than any in there, which would end it.
    const fence = `~~~${head.match(/~+/g)?.join('') ?? ''}~`
    return `${fence}yaml\n${head}\n${fence}\n`
  })

/** The text of the skill's file, empty until it is read; read again with the list of skills. */
function useSkillText(skill: SkillInfo): string {
  const { path, description } = skill
  const [text, setText] = useState('')
  const isOnlyReported = isRpcSkillPath(path)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a list that was loaded anew has new records
  useEffect(() => {
    if (isOnlyReported) return
    let isCurrent = true
    const show = (read: string) => {
      if (isCurrent) setText(read)
    }
    window.vellDesktop.skills.read(path).then(show, () => show(''))
    return () => {
      isCurrent = false
    }
  }, [skill, path, isOnlyReported])
  return isOnlyReported ? description : text
}

export function SkillDetails({
  skill,
  groups,
  onNewGroup,
}: {
  skill: SkillInfo
  groups: SkillGroup[]
  onNewGroup: () => void
}) {
  const { t } = useTranslation()
  const text = useSkillText(skill)
  const { name, path } = skill

  function pickGroup(value: string) {
    if (value === NEW_GROUP_VALUE) onNewGroup()
    else {
      void useAppStore
        .getState()
        .updateSkillGroups((before) => assignSkillToGroup(before, name, value || null))
    }
  }
  function run() {
    const { insertPrompt, setCurrentView } = useAppStore.getState()
    insertPrompt(invocationToken(name, 'skill'), true)
    setCurrentView('chat')
  }

  return (
    <article className="skill-details" aria-label={name}>
      <header>
        <div>
          <h2 className="truncate">{name}</h2>
          <SkillPlace path={path} />
        </div>
        <select
          aria-label={t('skills.groups.groupLabel')}
          title={t('skills.groups.groupLabel')}
          value={skillGroupIdOf(groups, name) ?? NO_GROUP_VALUE}
          onChange={(event) => pickGroup(event.target.value)}
        >
          <option value={NO_GROUP_VALUE}>{t('skills.groups.noGroup')}</option>
          {groups.map((group) => (
            <option key={group.id} value={group.id}>
              {group.name}
            </option>
          ))}
          <option value={NEW_GROUP_VALUE}>{t('skills.groups.newGroupOption')}</option>
        </select>
        <button type="button" className="primary" onClick={run}>
          <Play />
          {t('skills.runButton')}
        </button>
      </header>
      <div className="skill-text">
        {text.length > MAX_MARKDOWN_LENGTH ? (
          <pre>
            {text.slice(0, MAX_SHOWN_LENGTH)}
            {text.length > MAX_SHOWN_LENGTH && '…'}
          </pre>
        ) : (
          <MarkdownRenderer content={withReadableHead(text)} />
        )}
      </div>
    </article>
  )
}
