/*
 * Turns the command line into one flat object of settings. Node's parser splits the words by the
 * table of options. What it leaves is loosely typed, so the helpers and the comparisons with
 * `true` bring each value to a text or undefined, a list of texts, or a boolean. Words that belong
 * to no option come out as `words`.
 */
import { parseArgs } from 'node:util'

const text = { type: 'string' } as const
const texts = { type: 'string', multiple: true } as const
const flag = { type: 'boolean' } as const

/** Short options of more than one letter, which the parser would read as several. */
const LONG_SHORTS: Record<string, string> = { '-nt': '--no-tools', '-nbt': '--no-builtin-tools' }

export function readArguments(args: string[]) {
  const { values, positionals } = parseArgs({
    args: args.map((arg) => LONG_SHORTS[arg] ?? arg),
    // Options that only a real agent has use for are passed over.
    strict: false,
    allowPositionals: true,
    options: {
      mode: text,
      print: { ...flag, short: 'p' },
      version: { ...flag, short: 'v' },
      help: { ...flag, short: 'h' },
      'list-models': flag,
      provider: text,
      model: text,
      thinking: text,
      session: text,
      fork: text,
      continue: { ...flag, short: 'c' },
      'no-session': flag,
      'session-dir': text,
      tools: { ...text, short: 't' },
      'exclude-tools': text,
      'no-tools': flag,
      'no-builtin-tools': flag,
      extension: { ...texts, short: 'e' },
      'no-extensions': flag,
      'system-prompt': text,
      'append-system-prompt': texts,
      skill: texts,
    },
  })
  // As parsing is not strict, a text option with nothing after it has the value `true`. That and
  // an empty text both count as not given, so a bare `--model` gives undefined.
  const one = (name: string) => {
    const value = values[name]
    return typeof value === 'string' && value ? value : undefined
  }
  // `-e a -e b` gives `['a', 'b']`, and a missing option an empty list. A bare `-e` leaves `true`
  // in the list, which the filter drops.
  const many = (name: string) => [values[name] ?? []].flat().filter((v) => typeof v === 'string')
  return {
    words: positionals,
    mode: one('mode'),
    print: values.print === true,
    version: values.version === true,
    help: values.help === true,
    listModels: values['list-models'] === true,
    provider: one('provider'),
    model: one('model'),
    thinking: one('thinking'),
    session: one('session'),
    fork: one('fork'),
    continueLast: values.continue === true,
    noSession: values['no-session'] === true,
    sessionFolder: one('session-dir'),
    tools: one('tools'),
    excludeTools: one('exclude-tools'),
    noTools: values['no-tools'] === true,
    noBuiltinTools: values['no-builtin-tools'] === true,
    extensions: many('extension'),
    systemPrompt: one('system-prompt'),
  }
}

export type AgentArguments = ReturnType<typeof readArguments>
