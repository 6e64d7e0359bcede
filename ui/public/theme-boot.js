// Paints the last theme's background before the first frame; runs on its own, ahead of the page.
;(() => {
  const root = document.documentElement
  const mode = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'
  let paint
  try {
    paint = JSON.parse(localStorage.getItem('vell-desktop.boot-theme'))[mode]
  } catch {}

  const usable =
    typeof paint?.app === 'string' &&
    typeof paint.text === 'string' &&
    (paint.kind === 'light' || paint.kind === 'dark')
  if (!usable) {
    root.style.setProperty('--color-app', 'transparent')
    root.style.colorScheme = mode
    return
  }
  root.style.setProperty('--color-app', paint.app)
  root.style.setProperty('--color-primary', paint.text)
  root.style.colorScheme = paint.kind
  if (paint.kind === 'light') root.classList.add('light')
})()
