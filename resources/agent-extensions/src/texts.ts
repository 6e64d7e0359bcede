import { join } from 'node:path'
import english from '../../../locales/en/permissions.json'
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

export function promptText(tool: string, subjects: Subject[]): { title: string; message: string } {
  const agent = process.env.VELL_DESKTOP_AGENT_LABEL || 'Vell'
  const details = {
    command: (command: string) => text('command', { command }),
    path: (path: string) => text('target', { path }),
    input: (input: string) => input,
  }
  return {
    title: text('title', { tool }),
    message: [
      text('body', { agent, tool }),
      ...subjects.map((subject) => details[subject.kind](subject.text)),
    ].join('\n\n'),
  }
}
