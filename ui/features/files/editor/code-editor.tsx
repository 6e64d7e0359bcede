import './code-editor.css'
import { Compartment, EditorState } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { useLayoutEffect, useRef } from 'react'
import { useTranslation } from '../../../i18n'
import { useShownTheme } from '../../../model/themes/apply-theme'
import { useAppStore } from '../../../store'
import { settingOf } from '../../../store/settings/setting'
import { getCodeEditorLanguageExtensions } from '../editor-languages'
import { editorLook, themedHighlighting } from './editor-look'
import { editorPhrases } from './editor-phrases'
import { codeEditorSetup } from './editor-setup'
import { gitGutter, setGitLineMarkers } from './git-gutter'
import { parseGitLineMarkers } from './git-line-markers'
import { lineBreaksOf } from './line-breaks'
import { replaceText } from './replace-text'
import { useGitDiff } from './use-git-diff'

interface Editor {
  view: EditorView
  look: Compartment
  read(): string
  replaceText(text: string, canUndo: boolean): void
}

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
  const { t } = useTranslation()
  const latest = useRef(props)
  const container = useRef<HTMLDivElement>(null)
  const editor = useRef<Editor>(null)
  const lastSaved = useRef(savedValue)
  const isDark = useShownTheme()?.kind !== 'light'
  const { diff, error } = useGitDiff(filePath, savedValue)
  const fontSize = useAppStore((state) => settingOf(state, 'codeEditorFontSize'))

  useLayoutEffect(() => {
    latest.current = props
  })

  useLayoutEffect(() => {
    const { value: content, savedValue: saved } = latest.current
    let lineBreaks = lineBreaksOf(saved)
    const lineSeparator = new Compartment()
    const look = new Compartment()
    const view = new EditorView({
      parent: container.current!,
      state: EditorState.create({
        doc: lineBreaks.docOf(content),
        extensions: [
          codeEditorSetup,
          gitGutter,
          getCodeEditorLanguageExtensions(filePath),
          themedHighlighting,
          lineSeparator.of(lineBreaks.extension),
          EditorView.editable.of(!readOnly),
          EditorState.readOnly.of(readOnly),
          EditorView.lineWrapping,
          EditorView.domEventHandlers({
            // The editor would write a dropped file's text into this one.
            drop: ({ dataTransfer }) => dataTransfer?.types.includes('Files'),
            // With a picture on the clipboard, nothing would replace what is selected.
            paste: ({ clipboardData }) => !clipboardData?.getData('text/plain'),
          }),
          EditorView.contentAttributes.of({ 'aria-label': filePath }),
          EditorView.updateListener.of(({ docChanged, state }) => {
            if (docChanged) latest.current.onChange?.(lineBreaks.textOf(state))
          }),
          look.of([]),
        ],
      }),
    })
    editor.current = {
      view,
      look,
      read: () => lineBreaks.textOf(view.state),
      replaceText(text, canUndo) {
        // Somebody may have changed those in the file too, and they decide how the text is split.
        lineBreaks = lineBreaksOf(text)
        view.dispatch({ effects: lineSeparator.reconfigure(lineBreaks.extension) })
        replaceText(view, view.state.toText(lineBreaks.docOf(text)), canUndo)
      },
    }
    return () => view.destroy()
  }, [filePath, readOnly])

  // The text, its history and the place in it outlast a change of theme or language.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new editor needs its look too
  useLayoutEffect(() => {
    const { view, look } = editor.current!
    view.dispatch({ effects: look.reconfigure([editorLook(isDark, fontSize), editorPhrases(t)]) })
  }, [isDark, fontSize, t, filePath, readOnly])

  useLayoutEffect(() => {
    const { read, replaceText } = editor.current!
    const text = read()
    // A draft that was given up can be brought back. What another program wrote is not ours to undo.
    if (text !== value) replaceText(value, text !== lastSaved.current)
  }, [value])

  useLayoutEffect(() => {
    lastSaved.current = savedValue
  }, [savedValue])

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
