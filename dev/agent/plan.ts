import type { Turn } from './agent'

const MAX_WORDS = 3
const MAX_FILES = 8

/** Each with the words that it shares with a task; those with the most come first. */
export async function filesSharingWords({ run, agent }: Turn, task: string) {
  const words = [...new Set(task.toLowerCase().match(/[\p{L}\d_]{4,}/gu) ?? [])]
  const chosen = words.sort((a, b) => b.length - a.length).slice(0, MAX_WORDS)
  const hits = new Map<string, Set<string>>()
  for (const word of agent.toolbox.has('grep') ? chosen : []) {
    const { text, isError } = await run.call('grep', { pattern: word })
    if (isError) continue
    for (const [, file] of text.matchAll(/^(.+?):\d+: /gm)) {
      if (file) hits.set(file, (hits.get(file) ?? new Set()).add(word))
    }
  }
  return [...hits].sort(([, a], [, b]) => b.size - a.size).slice(0, MAX_FILES)
}

/** Writes the files that a task may concern down as a plan. */
export async function planFor(turn: Turn, task: string): Promise<void> {
  const files = await filesSharingWords(turn, task)
  const found = files.map(([file, shared]) => `- \`${file}\`: ${[...shared].join(', ')}`)
  await turn.run.say(`## Plan: ${task.split('\n')[0]}

**Relevant context**
${found.join('\n') || '- No file of the workspace shares a word with this task.'}

**Steps**
1. Read the files above and settle what exactly should change.
2. Change the smallest part that does it.
3. Add a test that fails without the change.

**Risks**
- I found these files by their words, not by understanding them.

**Verification**
- Run the tests of the project and look at the diff.`)
}
