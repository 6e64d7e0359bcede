/*
 * Feeds `desktopEntry` program paths with spaces, percent signs, quotes and backslashes, and
 * expects the exact Exec line with Icon right after it.
 */
import { expect, test } from 'vitest'
import { desktopEntry } from './autostart'

test.each([
  ['/opt/Vell Corvane/app', '"/opt/Vell Corvane/app"'],
  ['/opt/100%/app', '"/opt/100%%/app"'],
  ['/opt/$HOME"`/app', '"/opt/\\\\$HOME\\\\"\\\\`/app"'],
  ['/opt/a\\b', '"/opt/a\\\\\\\\b"'],
])('%s is started as %s', (program, exec) => {
  expect(desktopEntry(program, '/icon.png')).toContain(`\nExec=${exec}\nIcon=/icon.png\n`)
})
