/*
 * Draws the building blocks of a diagnostics page: a titled card, a row of label and value, and a
 * small icon. Rows and icons both take their colour from Toned, which turns the tone into a class.
 */
import { CircleCheck, CircleX, TriangleAlert } from 'lucide-react'
import { type ReactNode, useId } from 'react'

/** The shared classes that colour a text; without one it is as any other. */
export type Tone = 'success' | 'warning' | 'error'

export function DiagSection({ title, children }: { title: string; children: ReactNode }) {
  // Made per instance, so that several sections on one page are each named by their own heading.
  const id = useId()
  return (
    <section aria-labelledby={id}>
      <h2 id={id} className="muted small diagnostics-title">
        {title}
      </h2>
      <div className="card">{children}</div>
    </section>
  )
}

/**
 * The empty default keeps the word "undefined" out of the class when no tone is passed.
 */
export const Toned = ({ tone = '', children }: { tone?: Tone | ''; children: ReactNode }) => (
  <span className={`diagnostics-tone ${tone}`}>{children}</span>
)

export const DiagRow = ({
  label,
  value,
  tone,
  mono = false,
}: {
  label: string
  value: ReactNode
  tone?: Tone
  mono?: boolean
}) => (
  <div className="diagnostics-row">
    <span className="muted">{label}</span>
    <span className={mono ? 'mono small' : ''}>
      <Toned tone={tone}>{value}</Toned>
    </span>
  </div>
)

const GLYPHS = { success: CircleCheck, warning: TriangleAlert, error: CircleX }

export function StatusGlyph({ tone }: { tone: Tone }) {
  const Glyph = GLYPHS[tone]
  return (
    <Toned tone={tone}>
      <Glyph size={13} />
    </Toned>
  )
}
