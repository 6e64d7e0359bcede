import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { isAnyAtWork } from '../../store/sessions/at-work'

/** Says when an action would end work; of workflows and subagents, nothing else may tell. */
export function StillWorking({ runtimeIds }: { runtimeIds: string[] }) {
  const { t } = useTranslation()
  const [isAtWork, setAtWork] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a question is about what it was asked for
  useEffect(() => {
    isAnyAtWork(useAppStore.getState(), runtimeIds).then(setAtWork, () => {})
  }, [])
  return isAtWork && <strong role="status">{t('store.confirm.stillWorkingTitle')}</strong>
}
