/*
 * Shows a formula as its TeX source until the typesetter has loaded, then as typeset HTML.
 */
import { later } from './later'

export const typesetter = later(async () => (await import('./typeset-math')).typeset)

export function Formula({ tex, isDisplay }: { tex: string; isDisplay: boolean }) {
  const typeset = typesetter.use()
  if (!typeset) return <span>{tex}</span>
  let problem: string | undefined
  try {
    const html = typeset(tex, isDisplay)
    // biome-ignore lint/security/noDangerouslySetInnerHtml: the typesetter's own output
    if (html !== null) return <span dangerouslySetInnerHTML={{ __html: html }} />
  } catch (error) {
    problem = String(error)
  }
  // Reached when the typesetter returns null or throws; an error's text then becomes the tooltip.
  return (
    <span className="katex-error" title={problem}>
      {tex}
    </span>
  )
}
