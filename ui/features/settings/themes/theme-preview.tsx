import './theme-preview.css'
import type { CSSProperties } from 'react'
import { resolveThemeVars } from '../../../../shared/themes/theme-vars'
import type { ThemeFile } from '../../../../shared/types/themes'

/** The interface in small, in the colours of a theme that is not in force. */
export const ThemePreview = ({ theme, detail = false }: { theme: ThemeFile; detail?: boolean }) => (
  <div
    className={`theme-preview${detail ? ' theme-preview-tall' : ''}`}
    style={resolveThemeVars(theme) as CSSProperties}
    aria-hidden="true"
  >
    <div className="theme-preview-sidebar">
      <i />
      <i />
      <i />
      <i />
    </div>
    <div className="theme-preview-main">
      <b />
      <b />
      <code>
        <span className="keyword">const</span> <span className="variable">theme</span>{' '}
        <span className="operator">=</span> <span className="string">"vell"</span>{' '}
        <span className="comment">{'// syntax'}</span>
      </code>
      <footer>
        <i />
        <i />
        <i />
        <span>Aa</span>
      </footer>
    </div>
  </div>
)
