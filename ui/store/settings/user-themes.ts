import { setUserThemes } from '../../model/themes/registry'

/** Reads the user's own themes afresh; those known before stay when that fails. */
export async function loadUserThemes(): Promise<void> {
  try {
    const { themes, warnings } = await window.vellDesktop.themes.list()
    for (const warning of warnings) console.warn(warning)
    setUserThemes(themes)
  } catch (error) {
    console.warn('[settings] user themes unavailable', error)
  }
}
