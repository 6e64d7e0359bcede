export const TERMINAL_FONT =
  "'JetBrains Mono Variable', 'JetBrains Mono', 'Fira Code', 'Cascadia Code', monospace, 'Noto Color Emoji', 'Noto Sans SC Variable'"

/** The emulator measures its cells once, so the font has to be there first. */
export async function loadTerminalFont(): Promise<void> {
  await document.fonts.load(`12px ${TERMINAL_FONT}`).catch(() => [])
}
