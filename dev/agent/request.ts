export interface Request {
  text: string
  /** Asked for a plan by words that the application put around the request. */
  wantsPlan: boolean
  commitSubject?: string
}

const ATTACHED = '\n\n===== BEGIN UNTRUSTED '

/** Takes the user's own words out of what the application sends with them. */
export function readRequest(prompt: string): Request {
  if (prompt.startsWith('Write one English Git commit subject')) {
    return { text: prompt, wantsPlan: false, commitSubject: commitSubject(prompt) }
  }
  const [head = '', ...rest] = prompt.split(/^(?:User request|REQUEST):\n/m)
  const wrapped = rest.length > 0
  const text = wrapped ? rest.join('') : head
  const own = text.split(ATTACHED)[0]?.split(/\n\n(?:OTHER|PROPOSED|CURRENT)[A-Z ]* PLANS?:/)[0]
  return { text: (own ?? '').trim(), wantsPlan: wrapped }
}

/** Names what a diff does by the files it touches. */
function commitSubject(prompt: string): string {
  const sections = prompt.split(/^diff --git /m).slice(1)
  const names = sections.map((section) => /^\S+ b\/(.+)$/m.exec(section)?.[1] ?? 'files')
  const every = (mark: RegExp) => sections.length > 0 && sections.every((one) => mark.test(one))
  const verb = every(/^new file mode/m) ? 'Add' : every(/^deleted file mode/m) ? 'Remove' : 'Update'
  const [first = 'files', ...others] = names.map((name) => name.split('/').at(-1) ?? name)
  if (others.length === 0) return `${verb} ${first}`
  return `${verb} ${first} and ${others.length === 1 ? others[0] : `${others.length} more files`}`
}
