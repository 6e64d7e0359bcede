import { type ComponentProps, createContext, useContext, useState } from 'react'

const IsPointed = createContext(false)

/**
 * The frame of an entry, which knows whether pointer or focus has ever been in it. What shows only
 * then needn't be drawn before: in a long conversation the icons of hidden buttons were most of the
 * page.
 */
export function PointedBubble(props: ComponentProps<'div'>) {
  const [isPointed, setIsPointed] = useState(false)
  const point = () => setIsPointed(true)
  return (
    <IsPointed value={isPointed}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only notices that someone is there */}
      <div {...props} onPointerEnter={point} onFocus={point} />
    </IsPointed>
  )
}

export const useIsPointed = () => useContext(IsPointed)
