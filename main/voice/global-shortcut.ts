import type { GlobalShortcut } from 'electron'
import { shortcutAccelerator } from '../../shared/settings/shortcuts'

type ShortcutRegistry = Pick<GlobalShortcut, 'register' | 'unregister'>

/** The key that starts and stops dictation from any application. */
export class GlobalDictationShortcut {
  private accelerator: string | null = null

  constructor(
    private readonly registry: ShortcutRegistry,
    private readonly onPress: () => void,
    private readonly onRefused: (accelerator: string) => void,
  ) {}

  apply(binding: string | null): void {
    const wanted = shortcutAccelerator(binding)
    if (wanted === this.accelerator) return
    if (this.accelerator) this.registry.unregister(this.accelerator)
    this.accelerator = null
    if (!wanted) return
    if (this.registry.register(wanted, this.onPress)) this.accelerator = wanted
    else this.onRefused(wanted)
  }
}
