/** Hears an event after the page's own listeners, whenever those were added. */
export function listenLast<Type extends keyof WindowEventMap>(
  type: Type,
  take: (event: WindowEventMap[Type]) => void,
): void {
  const comeLast = () => {
    removeEventListener(type, take)
    addEventListener(type, take)
  }
  addEventListener(type, comeLast, true)
}
