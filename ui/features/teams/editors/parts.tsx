import './editors.css'
import { type ReactNode, useId } from 'react'
import type { TeamRole } from '../../../../shared/types/teams'
import { SelectField } from '../../../controls/settings-row'

/** What each part of a role's form is given. */
export interface RolePart {
  role: TeamRole
  update: (patch: Partial<TeamRole>) => void
}

export function Section({
  title,
  action,
  children,
}: {
  title: string
  action?: ReactNode
  children: ReactNode
}) {
  const id = useId()
  return (
    <section className="card team-section" aria-labelledby={id}>
      <header>
        <h2 id={id}>{title}</h2>
        {action}
      </header>
      {children}
    </section>
  )
}

/** What stands beside the control would become part of its name inside the label. */
export function Field({
  label,
  hint,
  beside,
  children,
}: {
  label: string
  hint?: string
  beside?: ReactNode
  children: ReactNode
}) {
  return (
    <div className="team-field">
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the control is among its children */}
      <label>
        <span>{label}</span>
        {children}
      </label>
      {beside}
      {hint && <p className="muted small">{hint}</p>}
    </div>
  )
}

/** One of a few known values. */
export function Choice<Value extends string>({
  values,
  chosen,
  text,
  label,
  onChoose,
}: {
  values: readonly Value[]
  chosen: Value
  text: (value: Value) => string
  /** Where no field names it. */
  label?: string
  onChoose: (value: Value) => void
}) {
  return (
    <SelectField value={chosen} label={label} onChange={(value) => onChoose(value as Value)}>
      {values.map((value) => (
        <option key={value} value={value}>
          {text(value)}
        </option>
      ))}
    </SelectField>
  )
}

export function PlanBlock({
  title,
  action,
  children,
}: {
  title: string
  action?: ReactNode
  children: string
}) {
  return (
    <div className="team-plan-block">
      <header>
        <h3>{title}</h3>
        {action}
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll what is longer than the box */}
      <pre tabIndex={0}>{children}</pre>
    </div>
  )
}

/** Says what will go wrong, a line each. */
export function Warnings({ texts }: { texts: string[] }) {
  if (texts.length === 0) return null
  return (
    <ul className="notice warning small">
      {texts.map((text) => (
        <li key={text}>{text}</li>
      ))}
    </ul>
  )
}
