import { SAMPLE_PACKAGES } from './registry'

const PAGE_SIZE = 50

const asHtml = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;')

/** A page of the site on which agents' users find packages. */
export function catalogPage(page: number): string {
  const shown = SAMPLE_PACKAGES.slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE)
  const cards = shown.map(
    ({ name, description, author, keywords: [type = 'package'] }) => `
<article class="card" data-package-card="true" data-package-name="${asHtml(name)}" data-type="${asHtml(type)}">
  <h2>${asHtml(name)}</h2>
  <p class="packages-desc">${asHtml(description)}</p>
  <div class="packages-meta"><span>${asHtml(author)}</span></div>
</article>`,
  )
  return `<!doctype html>\n<title>Packages</title>\n<main>${cards.join('')}\n</main>\n`
}
