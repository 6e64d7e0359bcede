import {
  type EditorState,
  type Extension,
  MapMode,
  type Range,
  RangeSet,
  StateEffect,
  StateField,
  type Text,
} from '@codemirror/state'
import { EditorView, GutterMarker, gutter } from '@codemirror/view'
import type { GitLineMarker } from './git-line-markers'

export class GitGutterMarker extends GutterMarker {
  override startSide = 1
  override endSide = 1
  override mapMode = MapMode.TrackAfter

  constructor(
    readonly kind: GitLineMarker['kind'],
    /** Lines are missing after the last one. */
    readonly atEnd = false,
  ) {
    super()
  }

  override eq(other: GitGutterMarker): boolean {
    return this.kind === other.kind && this.atEnd === other.atEnd
  }

  override toDOM(): Node {
    const element = document.createElement('span')
    element.className = `cm-git-${this.kind}${this.atEnd ? ' cm-git-at-end' : ''}`
    element.ariaHidden = 'true'
    return element
  }
}

function markerRanges(doc: Text, markers: readonly GitLineMarker[]): RangeSet<GitGutterMarker> {
  const ranges = markers.map(({ line, kind }) =>
    new GitGutterMarker(kind, line > doc.lines).range(doc.line(Math.min(line, doc.lines)).from),
  )
  return RangeSet.of(ranges, true)
}

/** Markers go with their text, and back to the start of the line that it is on now. */
function toLineStarts(doc: Text, moved: RangeSet<GitGutterMarker>): RangeSet<GitGutterMarker> {
  const ranges: Range<GitGutterMarker>[] = []
  for (const cursor = moved.iter(); cursor.value; cursor.next()) {
    ranges.push(cursor.value.range(doc.lineAt(cursor.from).from))
  }
  return RangeSet.of(ranges, true)
}

export const setGitLineMarkers = StateEffect.define<readonly GitLineMarker[]>()

export const gitLineMarkers = StateField.define<RangeSet<GitGutterMarker>>({
  create: () => RangeSet.empty,
  update(markers, { docChanged, changes, effects, state }) {
    const placed = effects.findLast((effect) => effect.is(setGitLineMarkers))
    if (placed) return markerRanges(state.doc, placed.value as readonly GitLineMarker[])
    return docChanged ? toLineStarts(state.doc, markers.map(changes)) : markers
  },
})

const BAR = { position: 'absolute', left: '2px', width: '3px', height: '100%' }
const look = EditorView.baseTheme({
  '.cm-git-gutter': { width: '8px' },
  '.cm-git-gutter .cm-gutterElement': { position: 'relative' },
  '.cm-git-added': { ...BAR, backgroundColor: 'var(--color-success)' },
  '.cm-git-modified': { ...BAR, backgroundColor: 'var(--color-info)' },
  '.cm-git-deleted': {
    position: 'absolute',
    top: '-3px',
    left: '2px',
    borderBlock: '3px solid transparent',
    borderLeft: '5px solid var(--color-error)',
  },
  '.cm-git-deleted.cm-git-at-end': { top: 'auto', bottom: '-3px' },
})

export const gitGutter: Extension = [
  gitLineMarkers,
  gutter({
    class: 'cm-git-gutter',
    markers: ({ state }: { state: EditorState }) => state.field(gitLineMarkers),
    // Keeps the column, and so the text, in place while there is no marker.
    initialSpacer: () => new GitGutterMarker('added'),
  }),
  look,
]
