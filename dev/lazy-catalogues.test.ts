import { expect, onTestFinished, test, vi } from 'vitest'
import { lazyTables } from './lazy-catalogues'

test('a table is parsed once, when it is first read', () => {
  const common = { save: '保存 "\\" \n \u2028 {{name}}' }
  const source = lazyTables([
    ['common', JSON.stringify(common, null, 2)],
    ['menu', '{}'],
  ])
  const parse = vi.spyOn(JSON, 'parse')
  onTestFinished(() => parse.mockRestore())

  const catalogue = new Function(source.replace('export default', 'return'))()
  expect(Object.keys(catalogue)).toEqual(['common', 'menu'])
  expect(parse).not.toHaveBeenCalled()
  expect([catalogue.common, catalogue.common]).toEqual([common, common])
  expect(parse).toHaveBeenCalledOnce()
})
