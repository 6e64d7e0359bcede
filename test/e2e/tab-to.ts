import type { Locator } from 'playwright-core'

/** Walks to a control with the keys, and fails when it takes more than `maxStops`. */
export async function tabTo(
  control: Locator,
  maxStops: number,
  key: 'Tab' | 'Shift+Tab' = 'Tab',
): Promise<void> {
  const hasFocus = () => control.evaluate((element) => element === document.activeElement)
  for (let stops = 0; !(await hasFocus()); stops++) {
    if (stops === maxStops) throw new Error(`${maxStops} times ${key} did not reach ${control}`)
    await control.page().keyboard.press(key)
  }
}
