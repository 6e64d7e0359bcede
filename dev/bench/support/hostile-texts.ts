/**
 * Builds Markdown texts that strain a parser or renderer, keyed by what is wrong with each. Some
 * are short but grow when expanded: the picture reaches 8 to the power of 8, or 16,777,216
 * rectangles, through eight levels of references. Others repeat an opening mark thousands of
 * times, nest deeply or are simply long. The strings are made once, when the module loads, and are
 * the same in every run. The helper levels joins the results for 0 up to count - 1, so the first
 * level is 0.
 */
const levels = (count: number, one: (level: number) => string) =>
  Array.from({ length: count }, (_, level) => one(level)).join('')

/** Each shape has eight of the one before it. */
const nestedSvg = `<svg xmlns="http://www.w3.org/2000/svg" width="90" height="90"><defs><rect id="s0" width="9" height="9"/>${levels(
  8,
  (level) => `<g id="s${level + 1}">${`<use href="#s${level}"/>`.repeat(8)}</g>`,
)}</defs><use href="#s8"/></svg>`

/**
 * Each macro calls the one before it eight times, and the text ends by calling the last. With a
 * count of 6 the names run from \a to \g, and \g expands to 8 to the power of 6 copies of xx,
 * which is 524,288 letters. The names are single letters counted up from a, so a count above 25
 * would leave the alphabet.
 */
const macros = (count: number) =>
  `\\def\\a{xx}${levels(count, (level) => {
    const name = (at: number) => `\\${String.fromCharCode(97 + at)}`
    return `\\def${name(level + 1)}{${name(level).repeat(8)}}`
  })}\\${String.fromCharCode(97 + count)}`

/**
 * A count of 2 and the cell a give | a | a |; with - as the cell the same helper makes the
 * delimiter row.
 */
const columns = (count: number, cell: string) => `|${` ${cell} |`.repeat(count)}`

/** What an agent may repeat from anywhere, by what is wrong with it. */
export const HOSTILE_TEXTS: Record<string, string> = {
  'shapes of shapes in a picture': `\`\`\`svg\n${nestedSvg}\n\`\`\``,
  'macros of macros in a formula': `$$\n${macros(6)}\n$$`,
  'a formula of 30,000 characters': `$$\n${'\\frac{a}{b}+'.repeat(2500)}c\n$$`,
  'groups in groups in a formula': `$$\n${'{'.repeat(5000)}x${'}'.repeat(5000)}\n$$`,
  'fractions in fractions': `$$\n${'\\frac{1}{'.repeat(400)}x${'}'.repeat(400)}\n$$`,
  'a thousand formulas': levels(1000, (n) => `$$x_{${n}}^2$$\n\n`),
  'emphasis that never ends': '*a **b '.repeat(4000),
  'emphasis around single letters': '*a_ '.repeat(8000),
  'underscores and stars': '**x_'.repeat(8000),
  'stars alone': '*a*'.repeat(10_000),
  'strikes that never end': '~~a ~b '.repeat(4000),
  'list marks in a line': '- '.repeat(5000),
  'list marks and numbers': '1. - '.repeat(4000),
  'quotes in quotes': `${'>'.repeat(20_000)} a`,
  'brackets that never close': '['.repeat(40_000),
  'links that never end': '[a]('.repeat(10_000),
  'pictures in links': '![['.repeat(10_000),
  'backticks of all lengths': levels(300, (n) => `a${'`'.repeat(n)}`),
  'addresses without end': 'http://a.'.repeat(4000),
  'mail addresses': 'a@b.'.repeat(10_000),
  ampersands: '&#x'.repeat(10_000),
  'angle brackets': '<a '.repeat(10_000),
  dollars: '$$a$ '.repeat(5000),
  'formula marks': '\\(a \\[b '.repeat(5000),
  '50,000 accents on one letter': `a${'\u0301'.repeat(50_000)}`,
  'an accent on every letter, 100,000 of them': 'a\u0301\u0302\u0303'.repeat(25_000),
  'a table of 2,000 columns': `${columns(2000, 'a')}\n${columns(2000, '-')}\n${`${columns(2000, 'b')}\n`.repeat(3)}`,
  'a table of 5,000 rows': `| a | b |\n| - | - |\n${'| a | b |\n'.repeat(5000)}`,
  'one word of 200,000 characters': 'x'.repeat(200_000),
  'code in one line of 200,000 characters': `\`\`\`js\n${'a(b);'.repeat(40_000)}\n\`\`\``,
  'code of 20,000 lines': `\`\`\`ts\n${levels(20_000, (n) => `const value${n} = compute(${n})\n`)}\`\`\``,
  'a list of 10,000 items': levels(10_000, (n) => `- item ${n}\n`),
  'a list 300 deep': levels(300, (n) => `${'  '.repeat(n)}- item\n`),
  'footnotes in a footnote': `[^a]: x\n${'    [^a]: y\n'.repeat(1900)}`,
  'quotes of nothing': '>\n\n'.repeat(7000),
  'short words behind a bracket': `[ ${'h '.repeat(24_000)}`,
  footnotes: levels(2000, (n) => `a[^${n}] `) + levels(2000, (n) => `\n\n[^${n}]: b`),
}
