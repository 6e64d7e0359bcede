import { type RefObject, useMemo, useState } from 'react'
import {
  filterCommands,
  groupCommands,
  guiCommandFor,
  invocationToken,
  isSlashCommandToken,
  type SlashCommand,
} from '../../../commands/catalogue'
import { CommandResults } from '../../../commands/command-results'
import { useCommandCatalog } from '../../../commands/use-command-catalog'
import { useTranslation } from '../../../i18n'
import { typeText } from '../text/edit-field'
import { ComposerPopup } from './popup'
import { useOptionList } from './use-option-list'

const NO_COMMANDS = groupCommands([])

/** Offers commands while the whole text is a slash and a word. */
export function useSlashCommands(
  field: RefObject<HTMLTextAreaElement | null>,
  resetComposer: () => void,
) {
  const { t } = useTranslation()
  const { builtins, allCommands } = useCommandCatalog()
  const [token, setToken] = useState<string | null>(null)
  const { grouped, flat } = useMemo(
    () => (token === null ? NO_COMMANDS : groupCommands(filterCommands(allCommands, token), t)),
    [allCommands, token, t],
  )
  const close = () => setToken(null)

  function choose(command: SlashCommand) {
    const own = guiCommandFor(command, builtins)
    if (own) {
      resetComposer()
      own.run()
    } else if (field.current) {
      const { value } = field.current
      typeText(field.current, invocationToken(command.name, command.source), 0, value.length)
    }
    close()
  }

  const list = useOptionList(flat, { choose, close })
  return {
    list,
    close,
    follow: (text: string) => setToken(isSlashCommandToken(text) ? text : null),
    popup: list.isOpen && (
      <ComposerPopup
        list={list}
        label={t('commandGroups.commands')}
        hints={[t('chat.commandPopup.selectHint')]}
      >
        <CommandResults
          grouped={grouped}
          flat={flat}
          activeIndex={list.index}
          optionId={list.optionId}
          onSelect={choose}
          onHover={list.setIndex}
        />
      </ComposerPopup>
    ),
  }
}
