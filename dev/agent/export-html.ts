/*
 * Renders the current branch of a session as one HTML page with its styles inside. Messages
 * without text, such as those that only call tools, are left out.
 */
import { messageText } from './messages'
import type { Session } from './session'

/**
 * One pass over the text, so the `&` of a new reference is not escaped again: `<` becomes `&#60;`.
 */
const escapeHtml = (text: string) =>
  text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`)

export function sessionHtml(session: Session): string {
  const title = escapeHtml(session.name() ?? 'Session')
  const messages = session.branch().flatMap(({ message }) => {
    const text = message ? messageText(message).trim() : ''
    return message && text
      ? [`<section><h2>${message.role}</h2><pre>${escapeHtml(text)}</pre></section>`]
      : []
  })
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${title}</title>
<style>body{max-width:50rem;margin:2rem auto;font:1rem/1.5 sans-serif}pre{white-space:pre-wrap}</style>
<h1>${title}</h1>
${messages.join('\n')}
</html>
`
}
