import './popup.css'
import { type ReactNode, useEffect, useRef } from 'react'
import { fitAbove } from './fit-above'
import type { OptionList } from './use-option-list'

/** What the typed text can become, above the box. */
export function ComposerPopup({
  list: { id, index, optionId },
  label,
  hints,
  children,
}: {
  list: OptionList
  label: string
  hints: string[]
  children: ReactNode
}) {
  const options = useRef<HTMLDivElement>(null)
  const activeId = optionId(index)
  useEffect(() => {
    const active = document.getElementById(activeId)
    // The first option brings its heading along.
    if (index === 0) options.current?.scrollTo({ top: 0 })
    else active?.scrollIntoView({ block: 'nearest' })
  }, [activeId, index])
  return (
    <div ref={fitAbove} className="composer-popup">
      <div ref={options} id={id} role="listbox" aria-label={label} className="composer-popup-list">
        {children}
      </div>
      {hints.map((hint) => (
        <p key={hint} className="composer-popup-hint">
          {hint}
        </p>
      ))}
    </div>
  )
}
