import { EditorState, type Extension } from '@codemirror/state'
import type { Translate } from '../../../i18n'

/** The editor's own texts, by their English wording. It fills in a number for `$`. */
export const editorPhrases = (t: Translate): Extension =>
  EditorState.phrases.of({
    all: t('files.editor.selectAllMatches'),
    'by word': t('files.editor.wholeWords'),
    close: t('files.editor.close'),
    Completions: t('files.editor.completions'),
    'Control character': t('files.editor.controlCharacter'),
    'current match': t('files.editor.announce.currentMatch'),
    Find: t('files.editor.findPlaceholder'),
    'folded code': t('files.editor.foldedCode'),
    'Folded lines': t('files.editor.announce.foldedLines'),
    go: t('files.editor.go'),
    'Go to line': t('files.editor.goToLine'),
    'match case': t('files.editor.matchCase'),
    next: t('files.editor.nextMatch'),
    'on line': t('files.editor.announce.onLine'),
    previous: t('files.editor.previousMatch'),
    regexp: t('files.editor.regularExpression'),
    Replace: t('files.editor.replacePlaceholder'),
    replace: t('files.editor.replace'),
    'replace all': t('files.editor.replaceAll'),
    'replaced $ matches': t('files.editor.announce.replacedAll', { total: '$' }),
    'replaced match on line $': t('files.editor.announce.replacedOne', { line: '$' }),
    'Selection deleted': t('files.editor.announce.selectionDeleted'),
    to: t('files.editor.announce.toLine'),
    unfold: t('files.editor.unfold'),
    'Unfolded lines': t('files.editor.announce.unfoldedLines'),
  })
