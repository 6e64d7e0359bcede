import { type KeyboardEvent, useId, useState } from 'react'

/** A list that is moved through while the focus stays in the text field. */
export function useOptionList<Item>(
  items: readonly Item[],
  { choose, close }: { choose: (item: Item) => void; close: () => void },
) {
  const id = useId()
  const [index, setIndex] = useState(0)
  const [shown, setShown] = useState(items)
  if (shown !== items) {
    setShown(items)
    setIndex(0)
  }
  const isOpen = items.length > 0
  const optionId = (place: number) => `${id}-${place}`

  /** True when the key was for the list: nobody else sees it then. */
  function onKeyDown(event: KeyboardEvent): boolean {
    if (!isOpen || event.shiftKey) return false
    if (event.key === 'ArrowDown') setIndex(Math.min(index + 1, items.length - 1))
    else if (event.key === 'ArrowUp') setIndex(Math.max(index - 1, 0))
    else if (event.key === 'Enter' || event.key === 'Tab') choose(items[index]!)
    else if (event.key === 'Escape') close()
    else return false
    event.preventDefault()
    event.stopPropagation()
    return true
  }

  return { isOpen, id, index, setIndex, optionId, onKeyDown }
}

export type OptionList = ReturnType<typeof useOptionList>
