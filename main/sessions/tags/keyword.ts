import { MAX_TAG_LENGTH } from './tag-names'

const MIN_TOKEN_LENGTH = 3
const INTENT_WEIGHT = 2

const words = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/))

const STOPWORDS = words(`
  the and for are but not you your with this that have has had from they them then than will would
  should could can all any our out use using used into over some such only also how what when where
  which who why its his her their about there here just like make made need needs want please help
  let lets get got see now one two new set way via per each more most very much many few these those
  been being was were does did doing done task code file files project app application user expert
  senior follow following current currently must
`)

const INTENT_WORDS = words(`
  fix bug refactor implement feature test tests debug docs documentation design review deploy build
  setup config migrate migration optimize performance security add create remove delete update
  upgrade rename integrate integration rewrite cleanup
`)

/** Every pattern here takes linear time, whatever was pasted into a prompt. */
const plainWords = (text: string): string[] =>
  text
    .toLowerCase()
    .replace(/```[\s\S]*?```/g, ' ')
    .replace(/`[^`]*`/g, ' ')
    .replace(/https?:\/\/\S+/g, ' ')
    .replace(/\S+/g, (word) => (word.includes('/') ? ' ' : word))
    .replace(/[^a-z0-9 ]+/g, ' ')
    .split(' ')

const isKeyword = (word: string) =>
  word.length >= MIN_TOKEN_LENGTH &&
  word.length <= MAX_TAG_LENGTH &&
  !/^\d+$/.test(word) &&
  !STOPWORDS.has(word)

/** The one word that says best what a prompt is about. */
export function extractKeyword(text: string): string | null {
  const scores = new Map<string, number>()
  for (const word of plainWords(text).filter(isKeyword)) {
    scores.set(word, (scores.get(word) ?? 0) + (INTENT_WORDS.has(word) ? INTENT_WEIGHT : 1))
  }
  let best: string | null = null
  let bestScore = 0
  for (const [word, score] of scores) {
    if (score > bestScore || (score === bestScore && word.length > best!.length)) {
      best = word
      bestScore = score
    }
  }
  return best
}
