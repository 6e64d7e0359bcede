/** The name comes from the user: inside a CSS string, quotes, backslashes and controls end it. */
export function uiFontStack(family: string): string {
  const escaped = family
    .trim()
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must be escaped
    .replace(/["\\\u0000-\u001f\u007f]/g, (c) => `\\${c.charCodeAt(0).toString(16)} `)
  return escaped && `"${escaped}", 'OpenMoji Color', system-ui, sans-serif`
}

export function applyUiFont(family: string): void {
  const { style } = document.documentElement
  const stack = uiFontStack(family)
  if (stack) style.setProperty('--ui-font-family', stack)
  else style.removeProperty('--ui-font-family')
}
