import { BLANK_LINE, DISPLAY_MATH_MARK, MATH_FENCE, oneLineMath } from './one-line-math'

const MATH_BLOCK_OPENER = /^([ \t]*)(\${2,})(.*)$/s
const MATH_BLOCK_CLOSER = /^[ \t>]*(\${2,})\s*$/
const ESCAPED_DOLLAR = '\\$'

export interface MathBlockRepair {
  replacement: string
  /** How much of the block, from its start, the replacement stands for. */
  sourceLength: number
  /** Whether text after the end of this block could still change the outcome. */
  needsRest: boolean
}

/** Folds a display formula that breaks the rules of math blocks, or shows its fence as text. */
export function repairMathBlock(source: string): MathBlockRepair | null {
  const lines = source.split('\n')
  const opener = MATH_BLOCK_OPENER.exec(lines[0]!)
  if (!opener) return null
  const [, indent = '', fence = '', meta = ''] = opener
  const hasMeta = meta.trim() !== ''

  const folded = fence === MATH_FENCE && oneLineMathBlock(lines, meta, hasMeta)
  if (folded) {
    const { math, sourceLength } = folded
    return { replacement: indent + math, sourceLength, needsRest: false }
  }
  if (!hasMeta && closesOnOwnLine(lines, fence.length)) return null
  return {
    replacement: indent + ESCAPED_DOLLAR.repeat(fence.length),
    sourceLength: indent.length + fence.length,
    needsRest: !hasMeta || (fence === MATH_FENCE && mayStillFold(source, lines)),
  }
}

const mayStillFold = (source: string, lines: string[]) =>
  !BLANK_LINE.test(source.trim()) && !lines.some((line, at) => at > 0 && line.includes(MATH_FENCE))

function closesOnOwnLine(lines: string[], fenceLength: number): boolean {
  const closer = lines.length > 1 && MATH_BLOCK_CLOSER.exec(lines.at(-1)!)
  return !!closer && closer[1]!.length >= fenceLength
}

function oneLineMathBlock(lines: string[], meta: string, hasMeta: boolean) {
  const end = lines.findIndex((line, at) => at > 0 && line.includes(MATH_FENCE))
  const last = lines[end]
  if (last === undefined || (!hasMeta && MATH_BLOCK_CLOSER.test(last))) return null
  const fenceAt = last.indexOf(MATH_FENCE)
  const body = [meta, ...lines.slice(1, end), last.slice(0, fenceAt)].join('\n')
  const math = oneLineMath(body, true, DISPLAY_MATH_MARK)
  const before = lines.slice(0, end).reduce((sum, line) => sum + line.length + 1, 0)
  return math && { math, sourceLength: before + fenceAt + MATH_FENCE.length }
}
