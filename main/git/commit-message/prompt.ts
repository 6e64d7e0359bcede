import { gitDiffPaths } from '../../../shared/git/diff'
import { formatUntrustedBlock } from '../../../shared/prompts/untrusted-text'

export const MAX_SUBJECT_LENGTH = 120
export const MAX_DIFF_BYTES = 120_000

const DIFF_LABEL = 'GIT DIFF'
const BINARY_NOTE = 'Binary file changed\n'
const SHORTENED_NOTICE =
  '\n[Diff shortened to fit. File details and the file list may be incomplete; do not infer omitted changes.]\n'

/** As many whole lines from the start as fit. */
function takeLines(text: string, maxBytes: number): string {
  let end = 0
  let bytes = 0
  while (end < text.length) {
    const next = text.indexOf('\n', end) + 1 || text.length
    bytes += Buffer.byteLength(text.slice(end, next))
    if (bytes > maxBytes) break
    end = next
  }
  return text.slice(0, end)
}

function withoutBinaryData(section: string): string {
  const start = /^GIT binary patch$/m.exec(section)?.index
  return start === undefined ? section : section.slice(0, start) + BINARY_NOTE
}

const firstLine = (text: string) => text.slice(0, `${text}\n`.indexOf('\n'))

/** The list of all files first, then of each as much as its share of the room holds. */
export function summarizeDiffForPrompt(diff: string, maxBytes = MAX_DIFF_BYTES): string {
  const sections = diff
    .split(/^(?=diff --git )/m)
    .filter((section) => section.trim())
    .map(withoutBinaryData)
  const names = sections.map((section) => gitDiffPaths(section)?.newPath ?? firstLine(section))
  const list = [`Changed files (${sections.length}):`, ...names, '', ''].join('\n')
  const whole = list + sections.join('')
  if (Buffer.byteLength(whole) <= maxBytes) return whole

  let room = Math.max(0, maxBytes - Buffer.byteLength(SHORTENED_NOTICE))
  const take = (text: string, share: number) => {
    const taken = takeLines(text, share)
    room -= Buffer.byteLength(taken)
    return taken
  }
  const kept = [take(list, room)]
  for (const [index, section] of sections.entries()) {
    kept.push(take(section, Math.floor(room / (sections.length - index))))
  }
  const summary = kept.join('')
  return summary + takeLines(SHORTENED_NOTICE, maxBytes - Buffer.byteLength(summary))
}

export const buildCommitMessagePrompt = (diff: string): string =>
  [
    'Write one English Git commit subject describing the entire supplied diff.',
    `Use imperative mood and at most ${MAX_SUBJECT_LENGTH} characters. Prefer a short Conventional Commit subject when appropriate.`,
    'No markdown, quotes, body, commentary, or claims about tests that are not evidenced by the diff.',
    formatUntrustedBlock(DIFF_LABEL, summarizeDiffForPrompt(diff)),
  ].join('\n\n')
