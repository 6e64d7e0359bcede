import type { ComponentProps } from 'react'

/** A square button whose icon is all that it shows; its title also names it, unless a label does. */
export function IconButton({
  title,
  label = title,
  className = '',
  ...button
}: { title: string; label?: string } & Omit<ComponentProps<'button'>, 'title'>) {
  return (
    <button
      type="button"
      className={`icon ${className}`}
      title={title}
      aria-label={label}
      {...button}
    />
  )
}
