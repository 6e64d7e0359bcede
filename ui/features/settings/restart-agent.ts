import { useAppStore } from '../../store'
import { whileShown } from '../../store/shown/questions'

/** For settings that an agent reads only at its start. */
export async function restartAgent(): Promise<void> {
  const { confirmSessionChange, restartVell } = useAppStore.getState()
  const isShown = whileShown(useAppStore.getState)
  if ((await confirmSessionChange('restart')) && isShown()) await restartVell()
}
