/*
 * Supplies the React components that stand in for six HTML tags when Markdown is rendered. Links
 * and images pass their address through one pattern first, and what passes opens outside the page
 * or loads as an image. Code takes one of two ways: with a language class it gets numbered lines,
 * without one it is plain text that copies itself on a click or, if it looks like a path, opens
 * the file. The surrounding view decides through two contexts how a context menu is shown and
 * whether paths become links.
 */
import type { Components } from 'hast-util-to-jsx-runtime'
import {
  type ComponentProps,
  createContext,
  isValidElement,
  type MouseEvent,
  type ReactNode,
  useContext,
  useState,
} from 'react'
import type { ContextMenuItem } from '../../controls/context-menu'
import { CopyButton } from '../../controls/copy-button'
import { getSelectedText } from '../../controls/selected-text'
import { buildCodeBlockContextMenu, buildLinkContextMenu } from '../../controls/text-menus'
import { inBackground } from '../../failures'
import { openExternal } from '../../open-external'
import { splitReadTruncationNote } from '../model/truncation-note'
import { looksLikeFilePath, openFileFromChat } from './file-links'
import { Formula } from './formula'
import { LineNumberedCode } from './line-numbered-code'
import { isRenderableSvg, SvgBlock } from './svg-block'

type ShowMenu = (event: MouseEvent, items: ContextMenuItem[]) => void

/** Opens the one context menu of the text that an element stands in. */
export const MarkdownMenu = createContext<ShowMenu>(() => {})

/** Whether the name of a file opens it. */
export const FileLinks = createContext(true)

const LANGUAGE_CLASS = 'language-'
/** On Windows, "//host/image.png" is a file of another machine: to load it is to log on there. */
const SAFE_ADDRESS = /^(?:(?:https?|mailto):|(?!\/\/)(?:[^:]*$|[^:]*[/?#]))/i

/**
 * Gives undefined for an empty or refused address, so callers test one value. An address without a
 * scheme passes if it has no colon or if a slash, `?` or `#` comes before the first one:
 * `docs/a:b` passes, `file:a.png` doesn't.
 */
const safeAddress = (address: string | undefined) =>
  address && SAFE_ADDRESS.test(address) ? address : undefined

/**
 * Takes off one line feed at most: "a\n\n" becomes "a\n", so an empty last line that belongs to
 * the code stays.
 */
const withoutFinalLineFeed = (text: string) => (text.endsWith('\n') ? text.slice(0, -1) : text)

/**
 * Reads the text from the props of the elements, not from what they draw, so `CodeBlock` gets the
 * source of a `Code` child without its line numbers. Children of other kinds, such as null or a
 * number, count as empty.
 */
function extractCodeText(children: ReactNode): string {
  if (typeof children === 'string') return children
  if (Array.isArray(children)) return children.map(extractCodeText).join('')
  if (isValidElement<{ children?: ReactNode }>(children)) {
    return extractCodeText(children.props.children)
  }
  return ''
}

/** The page itself never follows a link. */
function Link({ href, children, ...props }: ComponentProps<'a'>) {
  const show = useContext(MarkdownMenu)
  const address = safeAddress(href)
  return (
    <a
      {...props}
      href={address}
      onClick={(event) => {
        // Comes before the test of the address, so that a click stays on the page in either case.
        event.preventDefault()
        if (address) openExternal(address)
      }}
      onPointerEnter={({ currentTarget }) => {
        // Its text may say anything.
        currentTarget.title = [props.title, address].filter(Boolean).join('\n')
      }}
      onAuxClick={(event) => event.preventDefault()}
      onContextMenu={(event) => {
        if (address) show(event, buildLinkContextMenu(address))
      }}
    >
      {children}
    </a>
  )
}

/** What can't be loaded is a link with the image's text. */
function Image({ src, alt, title }: ComponentProps<'img'>) {
  const [hasFailed, setHasFailed] = useState(false)
  const address = safeAddress(src)
  // A refused address leaves a link without `href` that does nothing on a click. After a failed
  // load the address is kept, so the image can still be opened outside.
  if (!address || hasFailed) {
    return (
      <Link href={address} title={title}>
        {alt || address}
      </Link>
    )
  }
  return <img src={address} alt={alt} title={title} onError={() => setHasFailed(true)} />
}

function useCodeMenu(text: string) {
  const show = useContext(MarkdownMenu)
  return (event: MouseEvent) => {
    if (text) show(event, buildCodeBlockContextMenu(text))
  }
}

function CodeBlock({ children }: ComponentProps<'pre'>) {
  const text = extractCodeText(children)
  // Called before the return for an SVG, since hooks have to run in the same order on every
  // render.
  const onContextMenu = useCodeMenu(text)
  if (isRenderableSvg(text)) return <SvgBlock raw={withoutFinalLineFeed(text)} />
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu repeats what buttons and keys do
    <div className="markdown-code" onContextMenu={onContextMenu}>
      <pre>{children}</pre>
      <CopyButton text={text} />
    </div>
  )
}

function Code({ className, children }: ComponentProps<'code'>) {
  // For the class "language-ts wide" the rest behind the prefix is "ts wide", and the part before
  // the space, "ts", is the language. Code of a fence without a language has no such class and is
  // drawn as plain code inside its `pre`.
  const at = className?.lastIndexOf(LANGUAGE_CLASS) ?? -1
  if (!className || at < 0) return <PlainCode>{children}</PlainCode>

  const [lang = ''] = className.slice(at + LANGUAGE_CLASS.length).split(/\s/)
  // The final line feed goes first, as the split into lines would make one more, empty numbered
  // line of it.
  const { code, note } = splitReadTruncationNote(withoutFinalLineFeed(extractCodeText(children)))
  return (
    <code>
      <LineNumberedCode content={code} lang={lang} />
      {note && <em className="markdown-code-note">{note}</em>}
    </code>
  )
}

function PlainCode({ children }: { children: ReactNode }) {
  // Code that isn't one single string counts as empty here: it has no menu, opens no file and
  // copies nothing.
  const text = typeof children === 'string' ? children : ''
  const onContextMenu = useCodeMenu(text)
  const linksFiles = useContext(FileLinks)
  if (linksFiles && looksLikeFilePath(text)) {
    const open = () => void openFileFromChat(text)
    return (
      // biome-ignore lint/a11y/useSemanticElements: a real button doesn't break over lines with the text
      <span
        role="button"
        tabIndex={0}
        className="markdown-file"
        onClick={() => {
          if (!getSelectedText()) open()
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' && event.key !== ' ') return
          // Otherwise the space key would also scroll the page.
          event.preventDefault()
          open()
        }}
        onContextMenu={onContextMenu}
      >
        <code>{children}</code>
      </span>
    )
  }
  const copy = () => {
    // The end of a drag over the code selects, it doesn't ask for the whole.
    if (text && !getSelectedText()) inBackground(navigator.clipboard.writeText(text))
  }
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: a shortcut for what the menu offers
    <code onClick={copy} onContextMenu={onContextMenu}>
      {children}
    </code>
  )
}

function Table(props: ComponentProps<'table'>) {
  return (
    <div className="markdown-table">
      <table {...props} />
    </div>
  )
}

function Span({
  'data-tex': tex,
  'data-display': isDisplay = false,
  ...props
}: ComponentProps<'span'> & { 'data-tex'?: string; 'data-display'?: boolean }) {
  // Compared with undefined, so that an empty `data-tex` still goes to `Formula`.
  return tex === undefined ? <span {...props} /> : <Formula tex={tex} isDisplay={isDisplay} />
}

export const elements: Partial<Components> = {
  a: Link,
  code: Code,
  img: Image,
  pre: CodeBlock,
  span: Span,
  table: Table,
}
