import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { type Tag, tags } from '@lezer/highlight'
import { cssVarForSyntax } from '../../../../shared/themes/tokens'
import type { SyntaxKey } from '../../../../shared/types/themes'

const {
  function: isFunction,
  definition: isDefinition,
  constant: isConstant,
  standard: isStandard,
  special: isSpecial,
} = tags

const TOKENS: Partial<Record<SyntaxKey, Tag[]>> = {
  keyword: [
    tags.keyword,
    tags.modifier,
    tags.operatorKeyword,
    tags.controlKeyword,
    tags.definitionKeyword,
    tags.macroName,
    isSpecial(tags.variableName),
  ],
  constant: [tags.atom, tags.bool, tags.null, isConstant(tags.name), isStandard(tags.name)],
  string: [
    tags.string,
    isSpecial(tags.string),
    tags.docString,
    tags.regexp,
    tags.escape,
    tags.character,
    tags.attributeValue,
    tags.inserted,
  ],
  comment: [tags.comment, tags.lineComment, tags.blockComment, tags.docComment],
  function: [
    isFunction(tags.variableName),
    isFunction(tags.propertyName),
    tags.labelName,
    isDefinition(tags.name),
  ],
  type: [tags.typeName, tags.className, tags.namespace, tags.self],
  property: [tags.propertyName, tags.attributeName, tags.monospace],
  variable: [tags.variableName, isDefinition(tags.variableName)],
  number: [tags.number, tags.integer, tags.float, tags.color, tags.unit, tags.changed],
  operator: [
    tags.operator,
    tags.derefOperator,
    tags.arithmeticOperator,
    tags.logicOperator,
    tags.bitwiseOperator,
    tags.compareOperator,
    tags.updateOperator,
    tags.punctuation,
    tags.separator,
    tags.bracket,
    tags.brace,
    tags.paren,
    tags.squareBracket,
    tags.angleBracket,
  ],
  tag: [tags.tagName],
  heading: [
    tags.heading,
    tags.heading1,
    tags.heading2,
    tags.heading3,
    tags.heading4,
    tags.heading5,
    tags.heading6,
  ],
  list: [tags.list],
  quote: [tags.quote],
  link: [tags.link, tags.url],
  invalid: [tags.deleted, tags.invalid],
  meta: [tags.meta, tags.annotation],
  mark: [tags.processingInstruction, tags.contentSeparator],
}

const SHAPES: Partial<Record<SyntaxKey, object>> = {
  comment: { fontStyle: 'italic' },
  heading: { fontWeight: 'bold' },
  quote: { fontStyle: 'italic' },
  link: { textDecoration: 'underline' },
}

const themedHighlightStyle = HighlightStyle.define([
  ...(Object.entries(TOKENS) as [SyntaxKey, Tag[]][]).map(([key, tag]) => ({
    tag,
    color: `var(${cssVarForSyntax(key)})`,
    ...SHAPES[key],
  })),
  { tag: tags.strong, fontWeight: 'bold' },
  { tag: tags.emphasis, fontStyle: 'italic' },
  { tag: tags.strikethrough, textDecoration: 'line-through' },
])

/** Not as a fallback: only one applies, and the setup has it. */
export const themedHighlighting = syntaxHighlighting(themedHighlightStyle)

const CHEVRON =
  "url(\"data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 10 10' " +
  "fill='none' stroke='black' stroke-width='1.5'%3E%3Cpath d='m2 3.5 3 3 3-3'/%3E%3C/svg%3E\")"

export function editorLook(isDark: boolean, fontSize: number): Extension {
  return EditorView.theme(
    {
      '&': {
        height: '100%',
        backgroundColor: 'var(--color-app)',
        color: 'var(--color-primary)',
        fontSize: `${fontSize}px`,
      },
      '&.cm-focused': { outline: 'none' },
      '.cm-scroller': { fontFamily: 'var(--font-mono)' },
      '.cm-content': { caretColor: 'var(--color-primary)' },
      '.cm-cursor, .cm-dropCursor': { borderLeftColor: 'var(--color-primary)' },
      '.cm-gutters': {
        borderRight: '1px solid var(--color-border)',
        backgroundColor: 'var(--color-app)',
        color: 'var(--color-muted)',
      },
      '.cm-lineNumbers .cm-gutterElement': {
        color: 'color-mix(in oklab, var(--color-muted) 55%, var(--color-app))',
      },
      '.cm-lineNumbers .cm-activeLineGutter': { color: 'var(--color-muted)' },
      '.cm-foldGutter .cm-gutterElement': { cursor: 'pointer' },
      '.cm-fold-marker': {
        display: 'flex',
        alignItems: 'center',
        width: '10px',
        height: '1.4em',
      },
      '.cm-fold-marker::before': {
        content: '""',
        width: '10px',
        height: '10px',
        backgroundColor: 'currentColor',
        mask: CHEVRON,
      },
      '.cm-fold-marker-closed::before': { rotate: '-90deg' },
      '.cm-fold-marker:hover': { color: 'var(--color-primary)' },
      '.cm-activeLine, .cm-activeLineGutter': { backgroundColor: 'var(--cm-active-line-bg)' },
      '.cm-selectionMatch': { backgroundColor: 'var(--cm-selection-match-bg)' },
      '&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground':
        { backgroundColor: 'var(--cm-selection-bg)' },
      '.cm-searchMatch': {
        outline: '1px solid var(--color-border-strong-hover)',
        backgroundColor: 'var(--color-warning-bg)',
      },
      '.cm-searchMatch-selected': { backgroundColor: 'var(--cm-selection-bg)' },
      '.cm-panels, .cm-tooltip': {
        borderColor: 'var(--color-border-strong)',
        backgroundColor: 'var(--color-surface)',
        color: 'var(--color-primary)',
        fontFamily: 'var(--font-ui)',
      },
      '.cm-panel.cm-search': { padding: '0.375rem 2rem 0.375rem 0.5rem' },
      '.cm-panel.cm-search .cm-textfield, .cm-panel.cm-search .cm-button': {
        minHeight: '1.5rem',
        margin: '0.125rem 0.25rem 0.125rem 0',
        padding: '0 0.5rem',
      },
      '.cm-panel.cm-search .cm-textfield': {
        width: '9.5rem',
        borderRadius: 'var(--radius)',
        border: '1px solid var(--color-border-strong)',
        backgroundColor: 'var(--color-app)',
        fontSize: '0.8125rem',
      },
      '.cm-panel.cm-search .cm-button': {
        borderRadius: 'var(--radius)',
        border: '1px solid var(--color-border-strong)',
        backgroundImage: 'none',
        backgroundColor: 'var(--color-surface)',
        fontSize: '0.75rem',
      },
      '.cm-panel.cm-search .cm-button:hover': { backgroundColor: 'var(--color-surface-hover)' },
      '.cm-panel.cm-search label': {
        display: 'inline-flex',
        gap: '0.25rem',
        alignItems: 'center',
        margin: '0 0.75rem 0 0',
        verticalAlign: 'middle',
        fontSize: '0.75rem',
      },
      '.cm-panel.cm-search [name=close]': { padding: '0 0.5rem', fontSize: '1rem' },
    },
    { dark: isDark },
  )
}
