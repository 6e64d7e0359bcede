import './command-results.css'
import { MoreItems } from '../controls/more-items'
import { isPointerMovement } from '../controls/pointer-movement'
import { shownLine } from '../controls/shown-line'
import { useTranslation } from '../i18n'
import {
  type CommandGroup,
  commandDisplayName,
  commandSourceLabel,
  type SlashCommand,
} from './catalogue'

/** The tone of each source's badge; others are neutral. */
const SOURCE_BADGE: Record<string, string> = {
  skill: 'special',
  prompt: 'info',
  extension: 'warning',
}

/** Commands under their group's heading, as options of the caller's list box. */
export function CommandResults({
  grouped,
  flat,
  activeIndex,
  onSelect,
  onHover,
  optionId,
}: {
  grouped: CommandGroup[]
  flat: SlashCommand[]
  activeIndex: number
  onSelect: (command: SlashCommand) => void
  onHover: (index: number) => void
  /** The element id of an option, for the field that the keys are pressed in. */
  optionId?: (index: number) => string
}) {
  const { t } = useTranslation()
  return grouped.map(({ id, label, items, more }) => (
    // biome-ignore lint/a11y/useSemanticElements: a group of options, not of fields
    <div key={id} role="group" aria-label={label}>
      <div className="result-heading">{label}</div>
      {items.map((command) => {
        const index = flat.indexOf(command)
        return (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the field keeps the focus and has the keys
          // biome-ignore lint/a11y/useFocusableInteractive: the field points to the active option
          <div
            key={index}
            id={optionId?.(index)}
            className="result-row"
            role="option"
            aria-selected={index === activeIndex}
            onMouseDown={(event) => event.preventDefault()}
            onMouseMove={(event) => isPointerMovement(event) && onHover(index)}
            onClick={() => onSelect(command)}
          >
            <span className={`badge ${SOURCE_BADGE[command.source] ?? ''}`}>
              {commandSourceLabel(command.source, t)}
            </span>
            <span className="result-name">{shownLine(commandDisplayName(command))}</span>
            <span className="result-detail truncate">{shownLine(command.description)}</span>
          </div>
        )
      })}
      <MoreItems count={more} />
    </div>
  ))
}
