import { join } from 'node:path'
import english from '../../../locales/en/permissions.json'
import { visibleCode, visibleName } from '../../../shared/text/visible-text'
import { readJson } from './files'
import type { Subject } from './permission-subject'

type PromptKey = keyof typeof english.prompt

/** A text of the approval prompt in the user's language, else in English. */
function text(key: PromptKey, values: Record<string, string>): string {
  const folder = process.env.VELL_DESKTOP_LOCALES_DIR
  const language = process.env.VELL_DESKTOP_LANGUAGE || 'en'
  const texts = folder ? readJson(join(folder, `${language}.json`)) : null
  const translated = texts?.[`permissions.prompt.${key}`]
  const template = typeof translated === 'string' ? translated : english.prompt[key]
  return template.replace(/\{\{(\w+)\}\}/g, (_, name) => values[name] ?? '')
}

/** In monospace; no text can end its own block. */
function codeBlock(code: string, language = ''): string {
  const longest = Math.max(2, ...(code.match(/`+/g) ?? []).map(({ length }) => length))
  const fence = '`'.repeat(longest + 1)
  return `${fence}${language}\n${visibleCode(code)}\n${fence}`
}

export function promptText(
  toolName: string,
  subjects: Subject[],
  change: string,
): { title: string; message: string } {
  const agent = process.env.VELL_DESKTOP_AGENT_LABEL || 'Vell'
  const tool = visibleName(toolName)
  const details = {
    command: (command: string) => text('command', { command: codeBlock(command) }),
    path: (path: string) => text('target', { path: visibleName(path) }),
    input: (input: string) => codeBlock(input),
  }
  return {
    title: text('title', { tool }),
    message: [
      text('body', { agent, tool }),
      ...subjects.map((subject) => details[subject.kind](subject.text)),
      ...(change ? [codeBlock(change, 'diff')] : []),
    ].join('\n\n'),
  }
}
