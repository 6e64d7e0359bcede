export function SectionLabel({ text, count }: { text: string; count?: number }) {
  return (
    <h2 className="home-label">
      {text}
      {count !== undefined && <span className="badge">{count}</span>}
    </h2>
  )
}

export const EmptyHint = ({ text }: { text: string }) => (
  <p className="home-empty muted small late">{text}</p>
)
