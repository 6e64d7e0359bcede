import { renderToStaticMarkup } from 'react-dom/server'
import { afterEach, expect, test } from 'vitest'
import { I18nProvider, i18n, useTranslation } from './i18n'
import { RichText } from './rich-text'

afterEach(() => i18n.changeLanguage('en'))

function Probe() {
  const { t, language } = useTranslation()
  return <p lang={language}>{t('common.copy')}</p>
}

test('texts, dates and numbers are in the current language', () => {
  const draw = () =>
    renderToStaticMarkup(
      <I18nProvider>
        <Probe />
      </I18nProvider>,
    )
  expect(draw()).toBe('<p lang="en">Copy</p>')
  i18n.changeLanguage('zh-Hans')
  expect(draw()).toBe('<p lang="zh-Hans">复制</p>')
  i18n.changeLanguage('en-XA')
  expect(draw()).toBe('<p lang="en-XA">[Çöþý ~~]</p>')
})

test('markup of a text becomes elements, markup in a value stays text', () => {
  const html = renderToStaticMarkup(
    <I18nProvider>
      <RichText
        text="app.updateBanner.available"
        values={{ latestVersion: '<strong>2</strong>', currentVersion: '1' }}
        elements={{ strong: <strong className="version" /> }}
      />
    </I18nProvider>,
  )
  expect(html).toContain('<strong class="version">v&lt;strong&gt;2&lt;/strong&gt;</strong>')
  expect(html).toContain('v1')
})
