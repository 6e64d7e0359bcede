import './settings-row.css'
import { ChevronDown } from 'lucide-react'
import { createContext, type ReactNode, useContext, useId } from 'react'

export function SettingsSection({ title, children }: { title: string; children: ReactNode }) {
  const id = useId()
  return (
    <section className="settings-section" aria-labelledby={id}>
      <h2 id={id}>{title}</h2>
      <div className="card">{children}</div>
    </section>
  )
}

/** Names the control of a row for those who don't see where it stands. */
const RowLabel = createContext<string | undefined>(undefined)

export function SettingsRow({
  label,
  description,
  children,
  error = null,
  stack = false,
}: {
  label: string
  description: string
  children: ReactNode
  error?: string | null
  /** The control takes the whole width below the text. */
  stack?: boolean
}) {
  const id = useId()
  return (
    <div className={`settings-row${stack ? ' settings-row-stacked' : ''}`}>
      <div>
        <div id={id} className="settings-label">
          {label}
        </div>
        <p className="muted small">{description}</p>
      </div>
      <div className="settings-control">
        <RowLabel value={id}>{children}</RowLabel>
      </div>
      {error && (
        <p role="alert" className="notice error small">
          {error}
        </p>
      )}
    </div>
  )
}

export const useRowLabel = () => useContext(RowLabel)

export function SelectField({
  value,
  onChange,
  children,
  label,
}: {
  value: string
  onChange: (value: string) => void
  children: ReactNode
  /** Where the row holds more than this. */
  label?: string
}) {
  const rowLabel = useRowLabel()
  return (
    <span className="select-field">
      <select
        value={value}
        aria-label={label}
        aria-labelledby={label ? undefined : rowLabel}
        onChange={(event) => onChange(event.target.value)}
      >
        {children}
      </select>
      <ChevronDown />
    </span>
  )
}

export function Toggle({
  checked,
  onChange,
}: {
  checked: boolean
  onChange: (checked: boolean) => void
}) {
  return (
    <button
      type="button"
      role="switch"
      className="toggle"
      aria-checked={checked}
      aria-labelledby={useRowLabel()}
      onClick={() => onChange(!checked)}
    />
  )
}
