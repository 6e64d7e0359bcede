import './code-editor.css'
import { Compartment, EditorState } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { useLayoutEffect, useRef } from 'react'
import { useAppStore } from '../../store'
import { settingOf } from '../../store/settings/setting'
import { useAppliedThemeId } from '../../themes/apply-theme'
import { isLightTheme } from '../../themes/registry'
import { getCodeEditorLanguageExtensions } from '../editor-languages'
import { editorLook, themedHighlighting } from './editor-look'
import { codeEditorSetup } from './editor-setup'
import { gitGutter, setGitLineMarkers } from './git-gutter'
import { parseGitLineMarkers } from './git-line-markers'
import { lineBreaksOf } from './line-breaks'
import { useGitDiff } from './use-git-diff'

interface CodeEditorProps {
  /** Inside the workspace. */
  filePath: string
  value: string
  /** As last read or written: tells the file's line breaks. */
  savedValue: string
  readOnly?: boolean
  onChange?: (text: string) => void
}

/** The text of a file; its owner keeps and saves it. */
export function CodeEditor(props: CodeEditorProps) {
  const { filePath, value, savedValue, readOnly = true } = props
  const latest = useRef(props)
  const container = useRef<HTMLDivElement>(null)
  const editor = useRef<{ view: EditorView; read: () => string; look: Compartment }>(null)
  const isDark = !isLightTheme(useAppliedThemeId() ?? '')
  const { diff, error } = useGitDiff(filePath, savedValue)
  const fontSize = useAppStore((state) => settingOf(state, 'codeEditorFontSize'))

  useLayoutEffect(() => {
    latest.current = props
  })

  useLayoutEffect(() => {
    const { value: doc, savedValue: saved } = latest.current
    const { extension: lineBreaks, textOf } = lineBreaksOf(saved)
    const look = new Compartment()
    const view = new EditorView({
      parent: container.current!,
      state: EditorState.create({
        doc,
        extensions: [
          codeEditorSetup,
          gitGutter,
          getCodeEditorLanguageExtensions(filePath),
          themedHighlighting,
          lineBreaks,
          EditorView.editable.of(!readOnly),
          EditorState.readOnly.of(readOnly),
          EditorView.lineWrapping,
          EditorView.contentAttributes.of({ 'aria-label': filePath }),
          EditorView.updateListener.of(({ docChanged, state }) => {
            if (docChanged) latest.current.onChange?.(textOf(state))
          }),
          look.of([]),
        ],
      }),
    })
    editor.current = { view, read: () => textOf(view.state), look }
    return () => view.destroy()
  }, [filePath, readOnly])

  // The text, its history and the place in it outlast a change of theme.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new editor needs its look too
  useLayoutEffect(() => {
    const { view, look } = editor.current!
    view.dispatch({ effects: look.reconfigure(editorLook(isDark, fontSize)) })
  }, [isDark, fontSize, filePath, readOnly])

  useLayoutEffect(() => {
    const { view, read } = editor.current!
    if (read() === value) return
    view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: value } })
  }, [value])

  // While the text is edited its markers only move along: the diff is of the saved one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new editor needs its markers too
  useLayoutEffect(() => {
    const { view, read } = editor.current!
    if (read() !== savedValue) return
    view.dispatch({ effects: setGitLineMarkers.of(parseGitLineMarkers(diff)) })
  }, [diff, savedValue, value, filePath, readOnly])

  return (
    <>
      {error && (
        <p className="code-editor-error error small" role="status">
          {error}
        </p>
      )}
      <div className="code-editor" ref={container} />
    </>
  )
}
