import { i18n } from './i18n'

/** Without a font for them, all simplified characters are the same box. */
function canDrawChinese(): boolean {
  const context = new OffscreenCanvas(1, 1).getContext('2d')!
  context.font = '100px system-ui'
  const outlineOf = (character: string) => {
    const box = context.measureText(character)
    return [box.actualBoundingBoxLeft, box.actualBoundingBoxRight, box.actualBoundingBoxAscent]
  }
  return outlineOf('简').join() !== outlineOf('门').join()
}

/**
 * Brings our own Chinese font to a machine that has none. The browser then fetches only those parts
 * of it whose characters are shown.
 */
export function provideChineseFont(): void {
  const provide = () => {
    if (!canDrawChinese()) void import('@fontsource-variable/noto-sans-sc/wght.css')
  }
  // In other languages it is for conversations, files and the language picker, which come later.
  if (i18n.language === 'zh-Hans') provide()
  else requestIdleCallback(provide)
}
