import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { type AgentScript, readCommands, scriptEnv } from '../../dev/agent/testing'
import { createHome } from '../../dev/launch'
import { eventually } from '../eventually'
import { openApp } from './app'
import { storeSession } from './session-files'

async function openChat(script: AgentScript | ((home: string) => AgentScript)) {
  const home = createHome()
  const log = join(home, 'agent.log')
  const app = await openApp({
    home,
    folder: home,
    settings: { openToHomeOnLaunch: false, defaultProvider: 'practice', defaultModel: 'swift' },
    env: scriptEnv(typeof script === 'function' ? script(home) : script, log),
  })
  const { page } = app
  await page.setViewportSize({ width: 1300, height: 800 })
  await page.getByText(/Vell running/).waitFor()
  return {
    page,
    home,
    keys: page.keyboard,
    composer: page.getByRole('main').getByRole('textbox'),
    say: async (text: string) => {
      const composer = page.getByPlaceholder(/Ask Vell anything/)
      await composer.fill(text)
      await composer.press('Enter')
    },
    told: (type: string) => readCommands(log, type).length,
  }
}

const call = (name: string, args: Record<string, unknown>, text: string) => ({
  name,
  arguments: args,
  outcome: { text },
})

const paragraphs = (name: string, count = 40) =>
  Array.from({ length: count }, (_, n) => `${name} ${n}. And some more.`)

/** Where a text stands in the window, once nothing moves any more. */
async function placeOf(page: Page, text: string): Promise<number> {
  const paragraph = page.getByText(new RegExp(`^${text}\\. `))
  let place = Number.NaN
  await eventually(async () => {
    const before = place
    place = Math.round((await paragraph.boundingBox())?.y ?? Number.NaN)
    expect(place).toBe(before)
  })
  return place
}

/** Turns the wheel until a text is on the screen, and tells where it comes to rest. */
async function readUpTo(page: Page, text: string): Promise<number> {
  const paragraph = page.getByText(new RegExp(`^${text}\\. `))
  await page.mouse.move(800, 300)
  await eventually(async () => {
    await page.mouse.wheel(0, -400)
    const { y = -1 } = (await paragraph.boundingBox()) ?? {}
    expect(y).toBeGreaterThan(100)
  })
  return placeOf(page, text)
}

/** More comes above and below what is in sight, between the box's own scroll and the event of it. */
async function growAroundView(box: Element): Promise<void> {
  const frame = () => new Promise(requestAnimationFrame)
  const [above, below] = [document.createElement('div'), document.createElement('div')]
  box.querySelector('.markdown')!.prepend(above)
  box.querySelector('.markdown')!.append(below)
  await frame()
  below.style.height = '100px'
  await new Promise((resolve) => setTimeout(resolve))
  above.style.height = '100px'
  below.style.height = '300px'
  for (let frames = 0; frames < 3; frames++) await frame()
}

const DISPLAY = 'display'
const INLINE = 'inline'

test('an answer shows its formulas, and nothing in it runs', async () => {
  const steal = "document.title = 'stolen'"
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9" onload="${steal}"><script>${steal}</script><rect width="9" height="9"/></svg>`
  // Quick to write, a billion shapes to draw.
  const repeated = (use: (n: number) => string, more = '') => {
    const levels = Array.from({ length: 9 }, (_, n) => `<g id="s${n + 1}">${use(n).repeat(10)}</g>`)
    return `<svg><rect id="s0" width="9" height="9"/>${levels.join('')}${more}</svg>`
  }
  const costly = repeated((n) => `<use href="#s${n}"/>`)
  const masks = Array.from({ length: 9 }, (_, n) => `.c${n} { mask: url(#s${n}) }`)
  const costlyInDisguise = [
    repeated((n) => `<use href="#%73${n}"/>`),
    repeated((n) => `<use href="#s${n}"/>`, '<g id="s8"/>'),
    repeated((n) => `<use href="#s${n}"/><use href="#s${n + 1}"/>`),
    repeated((n) => `<rect mask="&#117;rl(#s${n})"/>`),
    repeated((n) => `<rect class="c${n}"/>`, `<style>${masks.join('')}</style>`),
    repeated((n) => `<rect style="mask: var(--m${n})"/>`, '<style>svg { --m8: url(#s8) }</style>'),
    `<svg><image href="data:image/svg+xml;base64,${btoa(costly)}"/></svg>`,
    `<svg><image href="data:image/svg+xml;base64,${btoa(`\xff\xfe${costly.replace(/./g, '$&\0')}`)}"/></svg>`,
  ]
  const drawing = (shapes: string) => `<svg xmlns="http://www.w3.org/2000/svg">${shapes}</svg>`
  const line = 'd="M0 9H900V99H0V199H900V299H0"'
  const nested = (start: string, end: string, depth: number) =>
    `${start.repeat(depth)}<circle r="9"/>${end.repeat(depth)}`
  // Hundreds of thousands of dashes, what is blurred again and again, and what is nested too deeply.
  const costlyToDraw = [
    `<path ${line} stroke-dasharray=".01"/>`,
    `<style>path{stroke-dasharr\\61y:.01!important}</style><path ${line} stroke-dasharray="9"/>`,
    '<g stroke-dasharray=".01 0.01mm"><circle r="9000" stroke-dasharray="9"/></g>',
    `<defs><path id="p" ${line}/></defs><use href="#p" style="stroke-dasharray: .01"/>`,
    `<style>path:not(defs *){stroke-dasharray:.01}</style><defs><path id="p" ${line}/></defs><use href="#p"/>`,
    '<symbol id="s"><rect width="100%" stroke-dasharray="1"/></symbol><use href="#s" width="90000"/>',
    `<style>svg{--d:.01}</style><path ${line} style="stroke-dasharray: var(--d)"/>`,
    '<rect width="9" height="9" pathLength="400000" stroke-dasharray="1"/>',
    `<path ${line}><set attributeName="stroke-dasharray" to=".01"/></path>`,
    `<g transform="scale(1e3)"><path ${line} vector-effect="non-scaling-stroke" stroke-dasharray="1"/></g>`,
    '<rect style="filter: blur(9px)"/>'.repeat(201),
    `<rect filter="${'drop-shadow(0 0 9px red)'.repeat(9)}"/>`,
    `<rect filter="${'blur(9px)'.repeat(99)}"/>`,
    nested('<g style="filter: blur(9px)">', '</g>', 99),
    `<filter id="f">${'<feBlend/>'.repeat(18)}</filter><rect filter="url(#f)"/>`,
    `<filter id="f">${'<feMerge><feMergeNode/><feMergeNode/></feMerge>'.repeat(30)}</filter><rect filter="url(#f)"/>`,
    `<marker id="m">${'<rect/>'.repeat(99)}</marker><path marker-mid="url(#m)" d="M0 0${'L9 9'.repeat(999)}"/>`,
    `<text style="text-shadow: 0 0 200px rgb(1, 2, 3)">${'a'.repeat(201)}</text>`,
    `<foreignObject><div xmlns="http://www.w3.org/1999/xhtml">${nested('<p>', '</p>', 3000)}</div></foreignObject>`,
  ].map(drawing)
  // As drawing programs write them.
  const shadow = (n: number) =>
    `<filter id="f${n}"><feFlood/><feOffset/><feGaussianBlur/><feColorMatrix/><feBlend/></filter><rect filter="url(#f${n})"/>`
  const ordinary = [
    drawing('<line x2="900" stroke-dasharray="2"/>'.repeat(100)),
    // A chart's letters, in the large units of their font, beside its dashed lines.
    drawing(
      `${'<path d="M0 0H9999V9Z"/>'.repeat(99)}<g stroke-dasharray="2"><line x2="99"/></g><line x2="99" stroke-dasharray="1"/>`,
    ),
    drawing('<circle r="16" pathLength="100" stroke-dasharray="25 75"/>'.repeat(9)),
    drawing(
      '<style>@keyframes turn{to{stroke-dasharray:89,200}}text{text-shadow:1px 1px 0 red}</style><circle r="20"/>',
    ),
    drawing('<rect style="filter: drop-shadow(0 2px 3px rgb(0 0 0 / 0.3))"/>'.repeat(30)),
    drawing('<text style="text-shadow: 2px 2px 4px black">A title with a soft shadow</text>'),
    `<svg style="--shadow: var(--of-the-page, drop-shadow(4px 4px 0 red))">${'<rect filter="var(--shadow)"/>'.repeat(30)}</svg>`,
    `<svg>${[1, 2, 3, 4, 5, 6, 7, 8].map(shadow).join('')}</svg>`,
    `<svg content="data:image/svg+xml,"><image href="data:image/svg+xml;base64,${btoa(svg)}"/></svg>`,
  ]
  type Answer = [source: string, formula: string | null, words: string]
  const answers: Answer[] = [
    ...[costly, ...costlyInDisguise, ...costlyToDraw].map(
      (source): Answer => [`\`\`\`\n${source}\n\`\`\``, null, source],
    ),
    ...ordinary.map((source): Answer => [`\`\`\`\n${source}\n\`\`\``, null, '']),
    ['$$\nx^2\n$$', DISPLAY, ''],
    ['$$$\nx^2\n$$$', DISPLAY, ''],
    ['> $$\n> x^2\n> $$', DISPLAY, ''],
    ['$$x^2$$', DISPLAY, ''],
    ['- $$x^2$$', DISPLAY, ''],
    ['> $$x^2$$.', DISPLAY, '.'],
    ['Area: $$x^2$$ here', null, 'Area: $$x^2$$ here'],
    ['Costs $$5 and $$10', null, 'Costs $$5 and $$10'],
    ['$$ x^2 +\ny^2 $$', DISPLAY, ''],
    ['$$ x^2\n$$', DISPLAY, ''],
    ['$$\nx^2 $$ and more', DISPLAY, 'and more'],
    ['$$ note\nmore text', null, '$$ note more text'],
    ['$$\nx^2 +', null, '$$ x^2 +'],
    ['Energy: \\(E=mc^2\\).', INLINE, 'Energy: .'],
    ['```js\na()\n\nb()\n```', null, 'a() b()'],
    [paragraphs('Step').join('\n\n'), null, paragraphs('Step').join('')],
    ['\\[\na +\nb\n\\]', DISPLAY, ''],
    ['\\(a\nb\\)', null, '(a b)'],
    ['\\[a\n\nb\\]', null, '[ab]'],
    ['\\[a %c\nb\\]', null, '[a %c b]'],
    ['`\\(x\\)`', null, '\\(x\\)'],
    ['\\\\(x\\\\)', null, '\\(x\\)'],
    ['$\\(x\\)$', null, '$(x)$'],
    ['```math\nx^2\n```', DISPLAY, ''],
    ['[https://example.org](https://example.com/a)', null, 'https://example.org'],
    [`<b onclick="${steal}">bold</b>`, null, `<b onclick="${steal}">bold</b>`],
    [`<img src=x onerror="${steal}">`, null, `<img src=x onerror="${steal}">`],
    [`[a link](javascript:${encodeURIComponent(steal)})`, null, 'a link'],
    [`\`\`\`\n${svg}\n\`\`\``, null, ''],
  ]
  const messages = answers.map(([source], index) => ({
    role: 'assistant',
    id: `answer-${index}`,
    content: [{ type: 'text', text: source }],
  }))
  const { page } = await openChat({ on: { get_messages: [{ reply: { data: { messages } } }] } })
  const answer = (index: number) => page.locator(`[data-scroll-anchor="answer-${index}"]`)
  await page.getByRole('img', { name: 'Rendered SVG' }).last().waitFor()
  // What is off the screen is drawn a little later.
  await page.locator('.chat-row:empty, .markdown-part:empty').first().waitFor({ state: 'detached' })

  const shown = await page.evaluate(
    (count) =>
      Array.from({ length: count }, (_, index) => {
        const text = document
          .querySelector(`[data-scroll-anchor="answer-${index}"]`)
          ?.cloneNode(true) as Element
        const isDisplay = text.querySelector('.katex-display') !== null
        const formula = text.querySelector('.katex') && (isDisplay ? 'display' : 'inline')
        for (const element of text.querySelectorAll('.katex')) element.remove()
        return [formula, (text.textContent ?? '').replace(/\s+/g, ' ').trim()]
      }),
    answers.length,
  )
  expect(shown).toEqual(answers.map(([, formula, words]) => [formula, words]))
  const link = page.getByRole('link', { name: 'https://example.org' })
  await link.hover()
  expect(await link.getAttribute('title')).toBe('https://example.com/a')
  const energy = answers.findIndex(([source]) => source.startsWith('Energy'))
  await answer(energy).scrollIntoViewIfNeeded()
  const copied = await answer(energy).evaluate(
    (element, last) => {
      const end = document.querySelector(`[data-scroll-anchor="${last}"]`)!
      window.getSelection()?.setBaseAndExtent(element, 0, end, end.childNodes.length)
      const clipboardData = new DataTransfer()
      const event = new ClipboardEvent('copy', { bubbles: true, cancelable: true, clipboardData })
      element.dispatchEvent(event)
      window.getSelection()?.removeAllRanges()
      return clipboardData.getData('text/plain')
    },
    `answer-${energy + 2}`,
  )
  expect(copied).toContain('a()\n\nb()\n')
  expect(copied.match(/^[ES].+/gm)).toEqual(['Energy: E=mc^2.', ...paragraphs('Step')])

  await answer(answers.length - 2)
    .getByText('a link')
    .click()
  await page.getByRole('img', { name: 'Rendered SVG' }).last().click()
  expect(await page.title()).toBe('Vell-Corvane')
  const refused = answer(answers.findIndex(([source]) => source.includes('a'.repeat(201))))
  await refused.scrollIntoViewIfNeeded()
  await refused.getByRole('button', { name: 'Render SVG' }).click()
  await refused.getByRole('img', { name: 'Rendered SVG' }).waitFor()
})

test('an answer that pauses in a long list is shown to its last word', async () => {
  const write = (delta: string) => ({
    send: { type: 'message_update', assistantMessageEvent: { type: 'text_delta', delta } },
  })
  const list = write('- item with *some* words\n'.repeat(500))
  const run = [list, { wait: 500 }, write('The end'), { wait: 'forever' as const }]
  const { page, say } = await openChat({ on: { prompt: [{ run }] } })
  await say('Go')
  await page.getByText('The end').waitFor()
})

test('the end of a long session can be read before the rest is drawn, and its start searched', async () => {
  const messages = Array.from({ length: 2000 }, (_, index) => ({
    role: index % 2 ? ('assistant' as const) : ('user' as const),
    text: `Message ${index}`,
  }))
  const { page, keys } = await openChat((home) => {
    storeSession(home, { name: 'long', cwd: home, messages })
    return {}
  })
  await page.getByText('Message 1999', { exact: true }).waitFor()
  await page.addInitScript(() => {
    const look = () => {
      const rows = [...document.querySelectorAll('.chat-row')]
      if (!rows.at(-1)?.textContent) return requestAnimationFrame(look)
      const drawn = rows.filter(({ childElementCount }) => childElementCount > 0).length
      Object.assign(window, { atFirst: { rows: rows.length, drawn } })
    }
    look()
  })
  await page.reload()
  const atFirst = await page.waitForFunction(
    () => (window as unknown as { atFirst?: { rows: number; drawn: number } }).atFirst,
  )
  const { rows, drawn } = (await atFirst.jsonValue())!
  expect(rows).toBeGreaterThan(100)
  expect(drawn).toBeLessThan(rows / 2)
  const oldest = page.locator('.chat-row').nth(2)
  await keys.press('ControlOrMeta+f')
  await keys.type('message')
  await page.waitForFunction(() => !document.querySelector('.chat-row:empty'))
  await eventually(async () => expect((await oldest.boundingBox())!.y).toBeGreaterThan(0))
  await page.getByText('1/152').waitFor({ timeout: 3000 })
  await keys.press('Shift+Enter')
  const newest = page.getByText('Message 1999', { exact: true })
  await eventually(async () => expect((await newest.boundingBox())!.y).toBeLessThan(800))
  await keys.press('Escape')
  await keys.type('Next')
  await page.waitForFunction(() => document.querySelector('textarea')?.value === 'Next')
})

test('tool calls stand apart while the turn runs, then fold under what they did', async () => {
  const { page, home, say, keys, composer } = await openChat((folder) => ({
    on: {
      prompt: [
        {
          run: [
            { say: 'I look first.' },
            { call: call('read', { path: 'src/a.ts' }, 'const a = 1\nconst b = 2') },
            { call: call('edit', { path: 'src/a.ts', oldText: 'one', newText: 'two' }, 'Edited') },
            { say: 'Still at' },
            { wait: { file: join(folder, 'go on') } },
            { say: ' it.' },
            {
              call: call(
                'suggest_next_steps',
                { steps: [{ label: 'Test', prompt: 'Run it' }] },
                '',
              ),
            },
          ],
        },
      ],
    },
  }))
  await say('Change it')
  await page.getByText('Still at').waitFor()
  const read = page.getByRole('button', { name: /^Read a\.ts/ })
  const group = page.getByRole('button', { name: 'Read a file, edited a file' })
  await read.waitFor()
  await page.getByRole('button', { name: /^Edited a\.ts\s*\+1 -1/ }).waitFor()
  await page.getByText('one', { exact: true }).waitFor()
  expect(await group.count()).toBe(0)
  const result = page.getByRole('button', { name: 'const a = 1' })
  const spaceBeforeResult = async () => {
    const { y, height } = (await read.boundingBox())!
    return (await result.boundingBox())!.y - (y + height)
  }
  // Both read as one box, with a line in between.
  await eventually(async () => expect(await spaceBeforeResult()).toBeCloseTo(1, 0))

  // What is marked outlasts more text, and the end of the message.
  await page.getByText('Still at').click({ clickCount: 3 })
  writeFileSync(join(home, 'go on'), '')
  await group.waitFor()
  expect(await page.evaluate(() => String(getSelection()))).toBe('Still at')
  expect(await read.count()).toBe(0)
  expect(await page.getByText('suggest_next_steps').count()).toBe(0)
  await group.click()
  expect(await spaceBeforeResult()).toBeCloseTo(1, 0)
  await result.click()
  await page.getByText('const b = 2').waitFor()

  const mark = async (from: string, to: string) => {
    const first = (await page.getByText(from, { exact: true }).boundingBox())!
    const last = (await page.getByText(to, { exact: true }).boundingBox())!
    await page.mouse.move(first.x + 1, first.y + 8)
    await page.mouse.down()
    await page.mouse.move(last.x + last.width + 9, last.y + 8, { steps: 3 })
    await page.mouse.up()
  }
  /** As the keys copy it and, on Linux, as the middle button pastes it. */
  const marked = async () => {
    await keys.press('ControlOrMeta+c')
    const texts = new Set([await page.evaluate(() => navigator.clipboard.readText())])
    if (process.platform === 'linux') {
      await composer.click({ button: 'middle' })
      texts.add(await composer.inputValue())
      await composer.fill('')
    }
    return [...texts]
  }
  await mark('const a = 1', 'const b = 2')
  expect(await marked()).toEqual(['const a = 1\nconst b = 2'])
  await mark('one', 'two')
  expect(await marked()).toEqual(['one\ntwo'])
  await page.getByText('Still at it.').click({ clickCount: 3 })
  expect(await marked()).toEqual(['Still at it.'])
  await mark('I look first.', 'Still at it.')
  expect((await marked()).join()).not.toContain('Copy')

  await page.getByRole('button', { name: 'Test', exact: true }).click()
  await eventually(async () =>
    expect(await page.getByPlaceholder(/Ask Vell anything/).inputValue()).toBe('Run it'),
  )
})

test('whoever reads further up stays there, and finds the place again in every session', async () => {
  const { page, home, say, keys } = await openChat((folder) => ({
    on: {
      prompt: [
        {
          run: [
            { say: paragraphs('Old').join('\n\n') },
            { wait: { file: join(folder, 'go on') } },
            { say: paragraphs('\n\nNew').join('\n\n') },
          ],
        },
      ],
    },
  }))
  await say('Write')
  await page.getByText(/^Old 39\./).waitFor()
  const before = await readUpTo(page, 'Old 12')
  writeFileSync(join(home, 'go on'), '')
  // The answer gets its buttons once it is drawn as a message, a frame after the turn has ended.
  await page.locator('.chat-bubble-assistant').getByRole('button', { name: 'Export' }).waitFor()
  expect(Math.abs((await placeOf(page, 'Old 12')) - before)).toBeLessThanOrEqual(2)

  await keys.press('ControlOrMeta+N')
  await page.getByText('Pick a project and describe what you want done.').waitFor()
  await say('Again')
  await page.getByText(/^New 39\./).waitFor()
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  const other = await readUpTo(page, 'New 5')

  const sessions = page.getByRole('navigation', { name: 'Sessions' })
  await sessions.getByText('Write', { exact: true }).click()
  await eventually(async () =>
    expect(Math.abs((await placeOf(page, 'Old 12')) - before)).toBeLessThanOrEqual(2),
  )
  await sessions.getByText('Again', { exact: true }).click()
  await eventually(async () =>
    expect(Math.abs((await placeOf(page, 'New 5')) - other)).toBeLessThanOrEqual(2),
  )
})

test('the end is in sight again by its button, from the home screen and with a new prompt', async () => {
  const { page, say } = await openChat({
    on: {
      prompt: [
        [{ run: [{ say: paragraphs('Old').join('\n\n') }] }],
        // An answer would take the new prompt out of sight again.
        [{ run: [{ wait: 'forever' }] }],
      ],
    },
  })
  const shows = async (text: Locator) => {
    await eventually(async () => {
      const { y = -1 } = (await text.boundingBox()) ?? {}
      expect(y).toBeGreaterThan(0)
      expect(y).toBeLessThan(800)
    })
  }
  const end = page.getByText(/^Old 39\./).last()
  await say('Write')
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  await shows(end)

  await readUpTo(page, 'Old 12')
  await page.getByRole('button', { name: 'Scroll to bottom' }).click()
  await shows(end)

  await readUpTo(page, 'Old 12')
  await page.getByRole('button', { name: 'Home', exact: true }).click()
  await page.getByRole('button', { name: /^Write / }).click()
  await shows(end)

  await readUpTo(page, 'Old 12')
  await say('And again')
  await shows(page.getByText('And again', { exact: true }).last())
})

test('what is followed rests under the pointer, and follows on when nothing is marked', async () => {
  const parts = ['First', 'Second', 'Third', 'Fourth', 'Fifth']
  const { page, home, say } = await openChat((folder) => {
    const write = (name: string, index: number) => {
      const text = `\n\n${paragraphs(name).join('\n\n')}`
      return [{ wait: { file: join(folder, name) } }, index < 2 ? { think: text } : { say: text }]
    }
    return { on: { prompt: [[{ run: [...parts.flatMap(write), { wait: 'forever' }] }]] } }
  })
  const { mouse } = page
  const write = async (name: string) => {
    writeFileSync(join(home, name), '')
    await page.getByText(new RegExp(`^${name} 39\\.`)).waitFor()
  }
  const press = async (text: string) => {
    const y = await placeOf(page, text)
    const { x } = (await page.getByText(new RegExp(`^${text}\\. `)).boundingBox())!
    await mouse.move(x + 2, y + 8)
    await mouse.down()
    return { x, y }
  }

  await say('Write')
  await write('First')
  const thinking = page.locator('.chat-live .chat-thinking-text')
  const isAtEnd = () =>
    thinking.evaluate((box) => box.scrollHeight - box.scrollTop - box.clientHeight < 2)
  await press('First 39')
  await write('Second')
  expect(await isAtEnd()).toBe(false)
  await mouse.up()
  await eventually(async () => expect(await isAtEnd()).toBe(true))
  await thinking.evaluate(growAroundView)
  expect(await isAtEnd()).toBe(true)

  await write('Third')
  const { x, y } = await press('Third 39')
  await write('Fourth')
  await mouse.move(x + 60, y + 8)
  await mouse.up()
  await write('Fifth')
  expect(await placeOf(page, 'Third 39')).toBe(y)
  expect(await page.evaluate(() => String(getSelection()))).toMatch(/^Third 39.{0,9}$/)
  await mouse.click(x + 60, y + 8)
  await eventually(async () => expect(await placeOf(page, 'Fifth 39')).toBeLessThan(800))
})

test('who leaves in mid-answer finds the place again after its end, in text and in tool calls', async () => {
  const long = (name: string) => paragraphs(name, 120).map((text) => `${text} And more.`.repeat(9))
  const lines = (name: string) => Array.from({ length: 20 }, (_, n) => `${name} ${n}`).join('\n')
  const edit = (n: number) => ({
    call: call('edit', { path: `${n}.ts`, oldText: lines('old'), newText: lines('new') }, 'Edited'),
  })
  const { page, home, say, keys } = await openChat((folder) => ({
    on: {
      prompt: [
        [
          {
            run: [
              { say: long('Old').join('\n\n') },
              { wait: { file: join(folder, 'write on') } },
              { say: long('\n\nNew').join('\n\n') },
            ],
          },
        ],
        [
          {
            run: [
              ...[1, 2, 3, 4].map(edit),
              { say: long('Edited').join('\n\n') },
              { wait: { file: join(folder, 'end') } },
            ],
          },
        ],
      ],
    },
  }))
  const sessions = page.getByRole('navigation', { name: 'Sessions' })
  const whileAway = async (file: string) => {
    await keys.press('ControlOrMeta+N')
    await page.getByText('Pick a project and describe what you want done.').waitFor()
    writeFileSync(join(home, file), '')
    await eventually(async () => expect(await sessions.locator('.spinning').count()).toBe(0))
    await page.setViewportSize({ width: 1000, height: 800 })
    await sessions.getByText('Write', { exact: true }).click()
    await page.locator('.chat-rows').waitFor()
  }

  await say('Write')
  await page.getByText(/^Old 119\./).waitFor()
  await readUpTo(page, 'Old 60')
  const top = () =>
    page.evaluate(() => {
      const view = document.querySelector('.chat-scroller')?.getBoundingClientRect()
      const isShown = (part: Element) => part.getBoundingClientRect().bottom > (view?.top ?? 0)
      const parts = document.querySelectorAll('.markdown-part > *, .chat-tool-head')
      return [...parts].find(isShown)?.textContent?.slice(0, 12)
    })
  const before = await top()
  await whileAway('write on')
  await eventually(async () => expect(await top()).toBe(before))
  expect(before).toMatch(/^Old \d/)

  await say('Edit')
  await page.getByText(/^Edited 119\./).waitFor()
  await page.mouse.move(800, 300)
  await page.mouse.wheel(0, -400)
  await page
    .getByRole('button', { name: /^Edited 3\.ts/ })
    .evaluate((diff) => diff.scrollIntoView({ block: 'start' }))
  await eventually(async () => expect(await top()).toMatch(/^Edited 3\.ts/))
  await whileAway('end')
  await eventually(async () => expect(await top()).toBe('Edited 4 fil'))
})

test('search steps through its matches and round, and Escape leaves the turn alone', async () => {
  const { page, say, keys, told } = await openChat({
    on: {
      prompt: [
        { run: [{ say: paragraphs('Line').join('\n\n') }, { call: call('read', {}, 'Needle') }] },
        { run: [{ say: 'A needle, a NEEDLE. \\(\\text{needle}\\)' }, { wait: 'forever' }] },
      ].map((step) => [step]) as never,
    },
  })
  await say('One needle')
  await page.getByText(/^Line 39\./).waitFor()
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  await say('Go on')
  await page.getByText('A needle, a NEEDLE.').waitFor()

  await keys.press('ControlOrMeta+f')
  const bar = page.getByRole('search')
  await keys.type('NEEdle')
  await bar.getByText('1/5').waitFor()
  const first = page.getByText('One needle', { exact: true }).last()
  const { y, height } = (await bar.boundingBox())!
  await eventually(async () => expect((await first.boundingBox())!.y).toBeGreaterThan(y + height))
  const marked = () =>
    page.evaluate(() =>
      ['vell-search', 'vell-search-current'].map((name) => CSS.highlights.get(name)?.size ?? 0),
    )
  expect(await marked()).toEqual([5, 1])
  await keys.press('Shift+Enter')
  await bar.getByText('5/5').waitFor()
  await keys.press('Enter')
  await bar.getByText('1/5').waitFor()
  await keys.type('s')
  await bar.getByText('0/0').waitFor()

  await keys.press('Escape')
  await bar.waitFor({ state: 'detached' })
  expect(await marked()).toEqual([0, 0])
  await page.getByRole('button', { name: 'Stop generating' }).waitFor()
  expect(told('abort')).toBe(0)
})

test('a file named in an answer opens beside it, the one of two that was meant', async () => {
  const { page, say } = await openChat((folder) => {
    for (const name of ['first', 'second']) {
      mkdirSync(join(folder, name))
      writeFileSync(join(folder, name, 'same.ts'), `export const place = '${name} folder'\n`)
    }
    return { on: { prompt: [{ run: [{ say: 'See `second/same.ts`.' }] }] } }
  })
  await say('Where?')
  await page.getByRole('button', { name: 'second/same.ts' }).click()
  const preview = page.getByText("'second folder'")
  await preview.waitFor()
  const composer = page.getByPlaceholder(/Ask Vell anything/)
  const isBeside = async () => {
    const [file, chat] = [(await preview.boundingBox())!, (await composer.boundingBox())!]
    return file.x > chat.x + chat.width
  }
  expect(await isBeside()).toBe(true)
  await page.setViewportSize({ width: 1000, height: 800 })
  await eventually(async () => expect(await isBeside()).toBe(false))
})

test("an agent's question is answered by the clock, or by what the user picks and writes", async () => {
  const ask = (question: string, more: object) => ({
    call: {
      name: 'ask_user',
      arguments: { question, options: [{ label: 'Red' }, { label: 'Blue' }], ...more },
    },
  })
  const { page, say } = await openChat({
    on: {
      prompt: [
        {
          run: [
            ask('Which door?', { recommended: 'Blue', timeoutSeconds: 5 }),
            ask('Which walls?', { multiSelect: true }),
          ],
        },
      ],
    },
  })
  await say('Paint')
  const card = page.getByRole('region', { name: 'Decision needed' })
  await card.getByText('Which door?').waitFor()
  await card.getByText(/the recommended option is used in \ds/).waitFor()

  await card.getByText('Which walls?').waitFor()
  const answer = card.getByRole('button', { name: 'Answer' })
  expect(await answer.isDisabled()).toBe(true)
  await card.getByRole('button', { name: 'Blue' }).click()
  await card.getByRole('button', { name: 'Red' }).click()
  await card.getByRole('button', { name: /^Other/ }).click()
  await page.keyboard.type('and a stripe')
  await answer.click()
  await card.waitFor({ state: 'detached' })
  await page.keyboard.type('Next')
  expect(await page.getByPlaceholder(/Ask Vell anything/).inputValue()).toBe('Next')

  await page.getByRole('button', { name: 'Ran 2 tools' }).click()
  const results = page.locator('.chat-result')
  await eventually(async () => expect(await results.count()).toBe(2))
  expect(await results.nth(0).textContent()).toContain('Blue')
  await results
    .nth(1)
    .getByRole('button', { name: /^The user chose/ })
    .click()
  for (const part of ['Red', 'Blue', 'and a stripe']) {
    expect(await results.nth(1).textContent()).toContain(part)
  }
})
