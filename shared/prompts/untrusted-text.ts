// Text from files and tools goes into prompts between two lines that it can't imitate.

export function beginMarker(label: string): string {
  return `===== BEGIN UNTRUSTED ${oneLine(label)} =====`
}

export function endMarker(label: string): string {
  return `===== END UNTRUSTED ${oneLine(label)} =====`
}

/** A file may be named with line breaks; its label must stay within the marker's line. */
function oneLine(label: string): string {
  return label.replace(/[\p{Cc}\u2028\u2029]+/gu, ' ')
}

export function formatUntrustedBlock(label: string, content: string, note?: string): string {
  const end = endMarker(label)
  const defused = content.replaceAll(end, () => endMarker(`${label} (escaped)`))
  return [beginMarker(label), note, defused, end].filter(Boolean).join('\n')
}
