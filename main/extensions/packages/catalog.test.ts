import { beforeEach, expect, test, vi } from 'vitest'
import { filterCatalog } from '../../../shared/extensions/package-search'
import { parseCatalogHtml } from './catalog-page'

const card = (name: string, inside = '', attributes = '') =>
  `<article class="x" data-package-card="true" data-package-name="${name}" ${attributes}>${inside}</article>`

let asked: number[]
let pages: Record<number, string | number>
let catalog: typeof import('./catalog')

beforeEach(async () => {
  asked = []
  pages = {}
  vi.resetModules()
  vi.stubGlobal('fetch', async (url: string) => {
    const page = Number(new URL(url).searchParams.get('page'))
    asked.push(page)
    const answer = pages[page] ?? ''
    if (answer === 0) throw new Error('no network')
    return typeof answer === 'number' ? new Response('', { status: answer }) : new Response(answer)
  })
  catalog = await import('./catalog')
  return () => vi.unstubAllGlobals()
})

function fill(count: number) {
  const cards = Array.from({ length: count }, (_, index) => card(`p${index}`))
  for (let page = 1; cards.length > 0; page++) pages[page] = cards.splice(0, 50).join('\n')
}

test('a card is read as the page holds it', () => {
  const inside = `
    <p class="packages-desc">Finds &amp; sorts </p>
    <div class="packages-meta"><span class="icon">x</span><span>Ada</span><span>1.2k / mo</span></div>
    <a href="https://github.com/a/b/issues/1">x</a><a href="https://github.com/a/b">x</a>
    <a href="https://www.npmjs.com/package/full">x</a>`
  const attributes = 'data-type="skill" data-package-downloads="1234" data-package-date="0"'
  const html = [
    '<article data-package-name="no-card">x</article>',
    card('full', inside, attributes),
    card('bare', '', 'data-package-date="soon"'),
    card('', 'nameless'),
    card('../folder'),
    card('github:somebody/else'),
    '<article data-package-card="true" data-package-name="unclosed">',
  ].join('\n')
  expect(parseCatalogHtml(html)).toEqual([
    {
      name: 'full',
      description: 'Finds &amp; sorts',
      author: 'Ada',
      type: 'skill',
      downloads: 1234,
      downloadsDisplay: '1.2k / mo',
      updatedAt: '1970-01-01T00:00:00.000Z',
      npmUrl: 'https://www.npmjs.com/package/full',
      repoUrl: 'https://github.com/a/b',
      installCommand: 'npm:full',
    },
    {
      name: 'bare',
      description: '',
      author: '',
      type: 'package',
      downloads: 0,
      downloadsDisplay: '',
      updatedAt: '',
      npmUrl: null,
      repoUrl: null,
      installCommand: 'npm:bare',
    },
  ])
})

test('120 packages take eight requests, whoever asks, and the next five minutes none', async () => {
  fill(120)
  const both = await Promise.all([
    catalog.fetchAllCatalogPackages(),
    catalog.fetchAllCatalogPackages(),
  ])
  expect(both.map((packages) => packages.length)).toEqual([120, 120])
  expect(await catalog.fetchPackageCatalog()).toHaveLength(120)
  expect(asked).toEqual([1, 2, 3, 4, 5, 6, 7, 8])
})

test('a catalogue without end is left after page 40', async () => {
  fill(2100)
  expect(await catalog.fetchPackageCatalog()).toHaveLength(2000)
  expect(asked).toHaveLength(40)
})

test('overfull pages give no more than the catalogue may hold', async () => {
  pages[1] = Array.from({ length: 5000 }, (_, index) => card(`p${index}`)).join('')
  expect(await catalog.fetchPackageCatalog()).toHaveLength(2000)
})

test.each([
  ['not found is the end', 404, 50, 8],
  ['a page that failed is no end: what came is answered, and asked for again', 500, 50, 16],
  ['no network leaves nothing', 0, 0, 16],
])('%s', async (_, second, count, requests) => {
  fill(50)
  pages[2] = second
  expect(await catalog.fetchPackageCatalog()).toHaveLength(count)
  expect(await catalog.fetchPackageCatalog()).toHaveLength(count)
  expect(asked).toHaveLength(requests)
})

test('a search finds packages that hold every word', () => {
  const [foobar, foo, bar] = parseCatalogHtml(
    card('foobar') +
      card('foo', '<div class="packages-meta"><span>Bar Co</span></div>') +
      card('bar'),
  )
  expect(filterCatalog([foobar!, foo!, bar!], '  Foo   BAR ')).toEqual([foobar, foo])
  expect(filterCatalog([foobar!, foo!, bar!], ' ')).toHaveLength(3)
})
