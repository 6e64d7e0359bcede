import { expect, test } from 'vitest'
import { decodeTextAttachment, MAX_ATTACHMENT_BYTES } from '../../../../shared/prompts/attachments'
import { eventually } from '../../../../test/eventually'
import { openStore, WORKSPACE } from '../../../store/testing'

const bytes = (text: string) => new TextEncoder().encode(text)

test.each([
  ['\uFEFFwith a byte-order mark', 'with a byte-order mark'],
  ['', ''],
])('the text of a file is taken: %j', (text, content) => {
  expect(decodeTextAttachment(bytes(text))).toBe(content)
})

test.each([
  ['a PDF', bytes('%PDF-1.7 in plain letters')],
  ['a file with a NUL', bytes('text\0text')],
  ['a file that is no UTF-8', Uint8Array.of(0xc3, 0x28)],
])('%s is refused', (_, content) => {
  expect(() => decodeTextAttachment(content)).toThrow('not a text file')
})

async function openComposer() {
  const page = await openStore()
  // After the store, whose modules are fresh for each test.
  const { droppedFile, pastedImage } = await import('./sources')
  const names = () => page.get().composerDrafts.w1?.attachments.map(({ name }) => name)
  return { ...page, droppedFile, pastedImage, names }
}

/** A file of any size that holds nothing. */
function fileOf(size: number, name: string, type = ''): File {
  const file = new File(['text'], name, { type, lastModified: 1 })
  return Object.defineProperty(file, 'size', { value: size })
}

test('what can be read of a drop is attached once, and the rest named', async () => {
  const { get, droppedFile, names } = await openComposer()
  get().saveComposerDraft('w1', { text: 'typed', attachments: [] })
  const fits = fileOf(MAX_ATTACHMENT_BYTES, 'fits.txt')
  const files = [fits, fileOf(MAX_ATTACHMENT_BYTES + 1, 'huge.txt'), fits]
  const attached = get().attachFiles(files.map(droppedFile))
  expect(get().attachmentReads).toBe(1)
  await attached
  expect(names()).toEqual(['fits.txt'])
  expect(get().composerDrafts.w1?.text).toBe('typed')
  expect(get().attachmentError?.message).toBe('huge.txt: Attachment is too large (max 25 MB)')
  expect(get().attachmentReads).toBe(0)
})

test.each([
  [fileOf(MAX_ATTACHMENT_BYTES + 1, 'image.png', 'image/png'), /too large/],
  [fileOf(1, 'a.avif', 'image/avif'), /^Unsupported image type \(image\/avif\)/],
])('a pasted image has guards like any other file', async (file, message) => {
  const { get, pastedImage } = await openComposer()
  await get().attachFiles([pastedImage(file)])
  expect(get().attachmentError?.message).toMatch(message)
  expect(get().composerDrafts).toEqual({})
})

test('what is read for one workspace never lands in another', async () => {
  const { get, set, droppedFile } = await openComposer()
  const other = { ...WORKSPACE, id: 'w2' }
  const attached = get().attachFiles([droppedFile(fileOf(4, 'late.txt'))])
  set({ workspaces: [WORKSPACE, other], activeWorkspace: other })
  await attached
  expect(get().composerDrafts).toEqual({})
  await eventually(() => expect(get().attachmentReads).toBe(0))
})
