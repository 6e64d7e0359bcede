import { randomUUID } from 'node:crypto'
import {
  type Document,
  isMap,
  isScalar,
  isSeq,
  type Node,
  parseDocument,
  Scalar,
  visit,
} from 'yaml'
import { revise } from './revise'

export type ModelsFormat = 'json' | 'yaml'

const DEFAULT_INDENT = '  '
/** Block texts whose header counts blanks or empty lines can't be moved as they stand. */
const MEASURED_BLOCK = /^[|>]-?[+\d]/

const sourceOf = ({ range }: Node, source: string) =>
  range ? source.slice(range[0], range[1]) : ''

function printJson(node: Node, source: string, step: string, indent = ''): string {
  if (node.range) return sourceOf(node, source)
  const inner = indent + step
  const print = (child: unknown) => printJson(child as Node, source, step, inner)
  const enclose = (open: string, lines: string[], close: string) =>
    lines.length === 0
      ? open + close
      : `${open}\n${inner}${lines.join(`,\n${inner}`)}\n${indent}${close}`
  if (isSeq(node)) return enclose('[', node.items.map(print), ']')
  if (!isMap(node)) return JSON.stringify(node)
  const members = node.items.map(({ key, value }) => `${print(key)}: ${print(value)}`)
  return enclose('{', members, '}')
}

/** Moves the further lines of a text under the key that it belongs to. */
function indented(text: string, indent: string): string {
  const depth = Math.min(...[...text.matchAll(/\n( *)(?=[^ \n])/g)].map(([, at]) => at!.length))
  return depth === Infinity ? text : text.replaceAll(`\n${' '.repeat(depth)}`, `\n${indent}`)
}

/** The printer spells every value its own way: it gets a mark for each that is to stay as written. */
function printYaml(document: Document, source: string, step: string): string {
  const mark = `kept-${randomUUID()}-`
  const kept: string[] = []
  visit(document, (_, node) => {
    if (!isScalar(node)) return
    const text = sourceOf(node, source).replace(/\n+$/, '')
    if (!text || MEASURED_BLOCK.test(text)) return
    // The comment of a block text stands within its source.
    if (/^[|>]/.test(text)) node.comment = null
    // A tag of YAML's own would have the mark printed as a value of its type.
    const tag = node.tag?.startsWith('tag:') ? `${document.directives?.tagString(node.tag)} ` : ''
    if (tag) node.tag = undefined
    node.value = `${mark}${kept.push(tag + text) - 1}`
    node.type = Scalar.PLAIN
  })
  const marks = new RegExp(`${mark}(\\d+)`, 'g')
  return document
    .toString({
      lineWidth: 0,
      indent: step.length,
      indentSeq: !/^( *)[^\s#-].*:\n\1- /m.test(source),
      flowCollectionPadding: /[[{] \S/.test(source),
    })
    .replace(/.+/g, (line) => {
      const indent = ' '.repeat(line.search(/[^ -]|$/)) + step
      return line.replace(marks, (_, index) => indented(kept[index]!, indent))
    })
}

/** The text of a file that is to hold another value. Comments stay, and how the rest was written. */
export function rewrite(text: string, format: ModelsFormat, value: unknown): string {
  const byteOrderMark = text.startsWith('\uFEFF') ? '\uFEFF' : ''
  const source = text.slice(byteOrderMark.length).replaceAll('\r\n', '\n')
  // JSON is YAML too, and this parser tells where each value stands.
  const document: Document = parseDocument(source, { uniqueKeys: false, logLevel: 'error' })
  const tree = revise(document, value)
  document.contents = tree
  const step = /^([ \t]+)[^\s#]/m.exec(source)?.[1] ?? DEFAULT_INDENT
  const printed =
    format === 'json' ? `${printJson(tree, source, step)}\n` : printYaml(document, source, step)
  return byteOrderMark + (text.includes('\r\n') ? printed.replaceAll('\n', '\r\n') : printed)
}
