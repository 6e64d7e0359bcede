import { ChevronRight, Ellipsis } from 'lucide-react'
import type { MouseEvent } from 'react'
import type { SkillInfo } from '../../../shared/types/extensions'
import type { SkillGroup } from '../../../shared/types/settings'
import { menuDivider, useContextMenu } from '../../controls/context-menu'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import {
  moveSkillGroup,
  removeSkillGroup,
  renameSkillGroup,
  toggleSkillGroupCollapsed,
} from '../../model/skills/skill-groups'
import { useAppStore } from '../../store'
import { SkillGroupNameInput } from './skill-group-name-input'
import { SkillRows, type SkillSelection } from './skill-rows'

interface Props extends SkillSelection {
  group: SkillGroup
  /** Those of its skills that are installed and found by the search. */
  skills: SkillInfo[]
  isExpanded: boolean
  isFirst: boolean
  isLast: boolean
  isRenaming: boolean
  onRename: (id: string | null) => void
}

export function SkillGroupSection({
  group,
  skills,
  isExpanded,
  isFirst,
  isLast,
  isRenaming,
  onRename,
  ...selection
}: Props) {
  const { t } = useTranslation()
  const { show, ContextMenuComponent } = useContextMenu()
  const { id, name } = group
  const change = useAppStore.getState().updateSkillGroups

  async function remove() {
    const isWanted = await useAppStore.getState().requestConfirm({
      title: t('skills.groups.deleteConfirmTitle'),
      message: t('skills.groups.deleteConfirmMessage', { name }),
      confirmLabel: t('common.delete'),
      danger: true,
    })
    if (isWanted) await change((groups) => removeSkillGroup(groups, id))
  }
  const move = (direction: -1 | 1) => change((groups) => moveSkillGroup(groups, id, direction))
  function openMenu(event: MouseEvent) {
    // A key pressed the button: there is no pointer to open at.
    const { left, bottom } = event.currentTarget.getBoundingClientRect()
    const isByKey = event.type === 'click' && event.detail === 0
    const place = {
      clientX: isByKey ? left : event.clientX,
      clientY: isByKey ? bottom : event.clientY,
      preventDefault: () => event.preventDefault(),
      stopPropagation: () => event.stopPropagation(),
    }
    show(place, [
      { id: 'rename', label: t('skills.groups.rename'), action: () => onRename(id) },
      {
        id: 'up',
        label: t('skills.groups.moveUp'),
        disabled: isFirst,
        action: () => move(-1),
      },
      {
        id: 'down',
        label: t('skills.groups.moveDown'),
        disabled: isLast,
        action: () => move(1),
      },
      menuDivider('delete-rule'),
      { id: 'delete', label: t('skills.groups.delete'), action: remove },
    ])
  }

  return (
    <section aria-label={name}>
      {isRenaming ? (
        <SkillGroupNameInput
          initialName={name}
          onSubmit={(newName) => {
            onRename(null)
            void change((groups) => renameSkillGroup(groups, id, newName))
          }}
          onCancel={() => onRename(null)}
        />
      ) : (
        // biome-ignore lint/a11y/noStaticElementInteractions: the button beside opens the same menu
        <div className="skill-group-header" onContextMenu={openMenu}>
          <button
            type="button"
            className="quiet"
            aria-expanded={isExpanded}
            onClick={() => change((groups) => toggleSkillGroupCollapsed(groups, id))}
          >
            <ChevronRight className="disclosure" />
            <strong className="truncate">{name}</strong>
            <span className="badge">{skills.length}</span>
          </button>
          <IconButton
            title={t('skills.groups.actions')}
            className="on-hover"
            aria-haspopup="menu"
            onClick={openMenu}
          >
            <Ellipsis />
          </IconButton>
        </div>
      )}
      {isExpanded &&
        (skills.length > 0 ? (
          <SkillRows skills={skills} {...selection} />
        ) : (
          <p className="skill-group-empty muted small">
            {t(
              group.skills.length === 0
                ? 'skills.groups.emptyGroup'
                : 'skills.groups.noneAvailable',
            )}
          </p>
        ))}
      {ContextMenuComponent}
    </section>
  )
}
