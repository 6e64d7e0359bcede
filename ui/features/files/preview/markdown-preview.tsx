import { Component, createRef } from 'react'
import { MarkdownRenderer } from '../../../chat/markdown/markdown-renderer'

const LINES = 'p, li, tr, h1, h2, h3, h4, h5, h6, .code-line'

interface Line {
  text: string
  /** From the upper edge of the view. */
  top: number
}

/** What is read stays in its place, also when lines come in above. */
export class MarkdownPreview extends Component<{ content: string }> {
  private readonly view = createRef<HTMLDivElement>()

  override getSnapshotBeforeUpdate(): Line[] {
    // Who reads the start sees what is new there.
    if (this.view.current!.scrollTop === 0) return []
    // To measure what the browser skips would lay it out.
    return this.lines()
      .filter((line) => line.checkVisibility({ contentVisibilityAuto: true }))
      .map((line) => ({ text: line.textContent, top: this.topOf(line) }))
      .filter(({ top }) => top >= 0)
  }

  override componentDidUpdate(_props: unknown, _state: unknown, read: Line[]) {
    const lines = this.lines()
    for (const { text, top } of read) {
      const [line, another] = lines.filter(({ textContent }) => textContent === text)
      if (!line || another) continue
      this.view.current!.scrollTop += this.topOf(line) - top
      return
    }
  }

  private lines() {
    return [...this.view.current!.querySelectorAll(LINES)]
  }

  private topOf(line: Element) {
    return line.getBoundingClientRect().top - this.view.current!.getBoundingClientRect().top
  }

  override render() {
    return (
      <div ref={this.view} className="file-preview-text">
        <MarkdownRenderer content={this.props.content} />
      </div>
    )
  }
}
