import { File, Users } from 'lucide-react'
import { type ReactNode, type RefObject, useMemo, useState } from 'react'
import { visibleName } from '../../../../shared/text/visible-text'
import type { FileSearchResult } from '../../../../shared/types/files'
import { isPointerMovement } from '../../../controls/pointer-movement'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { shownTeam } from '../../../store/agent/teams'
import { useFilesNamed } from '../../files/search/use-files-named'
import {
  filterTeamMemberMentions,
  runningTeammates,
  type Teammate,
  teamAssigneeMention,
} from '../team/team-assignment'
import { detectMention, type Mention, typeText } from '../text/edit-field'
import { ComposerPopup } from './popup'
import { useOptionList } from './use-option-list'

const FILE_SEARCH = { delayMs: 120, most: 10 }

type MentionItem = ({ kind: 'member' } & Teammate) | { kind: 'file'; file: FileSearchResult }

/** The same list as long as the same teammates run, whatever else their team reports. */
function useTeammates(): Teammate[] {
  const told = useAppStore((state) => JSON.stringify(runningTeammates(shownTeam(state))))
  return useMemo(() => JSON.parse(told), [told])
}

/** Offers the running teammates and files of the workspace for the "@" word at the caret. */
export function useMentions(field: RefObject<HTMLTextAreaElement | null>) {
  const { t } = useTranslation()
  const [mention, setMention] = useState<Mention | null>(null)
  const files = useFilesNamed(mention?.query ?? '', FILE_SEARCH)
  const teammates = useTeammates()
  const items = useMemo((): MentionItem[] => {
    if (!mention) return []
    const members = filterTeamMemberMentions(teammates, mention.query)
    return [
      ...members.map((member) => ({ kind: 'member' as const, ...member })),
      ...files.map((file) => ({ kind: 'file' as const, file })),
    ]
  }, [teammates, files, mention])

  const close = () => setMention(null)

  function choose(item: MentionItem) {
    if (field.current && mention) {
      const isMember = item.kind === 'member'
      const text = isMember ? teamAssigneeMention(item.roleName) : `@${item.file.relativePath}`
      typeText(field.current, `${text} `, mention.start, field.current.selectionEnd)
      if (isMember) {
        const { owner, roleName } = item
        useAppStore.getState().setComposerAssignee({ owner, roleName })
      }
    }
    close()
  }

  const list = useOptionList(items, { choose, close })
  return {
    list,
    close,
    follow: (text: HTMLTextAreaElement) => setMention(detectMention(text)),
    /** A choice replaces what stands before the caret, which must not leave the word. */
    followCaret: (text: HTMLTextAreaElement) => {
      if (mention && detectMention(text)?.start !== mention.start) close()
    },
    popup: list.isOpen && (
      <ComposerPopup
        list={list}
        label={t('palette.sections.files')}
        hints={[
          t('chat.mentionPopup.insertHint'),
          ...(items[0]?.kind === 'member' ? [t('chat.mentionPopup.assignHint')] : []),
        ]}
      >
        {items.map((item, index) => (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the field keeps the focus and has the keys
          // biome-ignore lint/a11y/useFocusableInteractive: the field points to the active option
          <div
            key={item.kind === 'member' ? `member-${item.owner}` : item.file.path}
            id={list.optionId(index)}
            className="result-row"
            role="option"
            aria-selected={index === list.index}
            onMouseDown={(event) => event.preventDefault()}
            onMouseMove={(event) => isPointerMovement(event) && list.setIndex(index)}
            onClick={() => choose(item)}
          >
            {item.kind === 'member' ? (
              <Row icon={<Users />} name={item.roleName} detail={item.owner} />
            ) : (
              <Row icon={<File />} name={item.file.name} detail={item.file.relativePath} />
            )}
          </div>
        ))}
      </ComposerPopup>
    ),
  }
}

const Row = ({ icon, name, detail }: { icon: ReactNode; name: string; detail: string }) => (
  <>
    {icon}
    <span className="result-name">{visibleName(name)}</span>
    <span className="result-detail truncate">{visibleName(detail)}</span>
  </>
)
