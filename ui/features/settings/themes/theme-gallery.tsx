/*
 * Shows a list of shared themes in a dialog, with a detail view for each, and installs them by
 * address. The dialog component holds the loaded list, the installs, the number of visible cards
 * and the theme last looked at, so all of it survives the switch between list and details. Both
 * views share one install state, so a download begun in the list shows as running in the details
 * too. An installed theme is registered, and it becomes the choice only if the chosen theme is
 * still the one from the start of the install.
 */
import './theme-gallery.css'
import { ArrowLeft, User } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { GalleryTheme } from '../../../../shared/types/themes'
import { DialogBox, DialogOverlay } from '../../../controls/dialog'
import { IconButton } from '../../../controls/icon-button'
import { formatIpcError } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { beginThemeArrival } from './theme-choice'
import { ThemePreview } from './theme-preview'

/**
 * Both the first number of cards and the step by which "show more" raises it. All themes are
 * loaded at once; this limits only what is drawn.
 */
const GALLERY_PAGE_SIZE = 12

/**
 * Null means still loading. An empty list is an answer of its own and gets its own text.
 */
type Gallery = { themes: GalleryTheme[] } | { error: string } | null

function useGallery(): Gallery {
  const [gallery, setGallery] = useState<Gallery>(null)
  useEffect(() => {
    // Turned off on unmount, so that an answer arriving after the dialog has closed is dropped.
    let isWanted = true
    const show = (answer: Gallery) => {
      if (isWanted) setGallery(answer)
    }
    // The second argument of then turns a rejection into a value, so loading ends in either case
    // and the text doesn't wait forever.
    window.vellDesktop.themes
      .gallery()
      .then(show, (error) => show({ error: formatIpcError(error) }))
    return () => {
      isWanted = false
    }
  }, [])
  return gallery
}

/** Installs by address; several may be on their way at once. */
function useInstalls() {
  // Sets of addresses, not one flag, because installs overlap. Each change builds a new Set from
  // the latest one: changing it in place wouldn't render, and starting from an older one would
  // lose a parallel install.
  const [running, setRunning] = useState<ReadonlySet<string>>(new Set())
  const [installed, setInstalled] = useState<ReadonlySet<string>>(new Set())
  const [error, setError] = useState<string | null>(null)

  async function install({ url }: GalleryTheme) {
    // Taken before the wait, once for each install. If A and B both start under "dark" and A
    // arrives first, A becomes the choice; B then finds the choice changed and is only registered.
    const arrive = beginThemeArrival()
    // One message serves all installs, so starting another clears the error of an earlier one.
    setError(null)
    setRunning((urls) => new Set(urls).add(url))
    // A rejection is given the shape of a refused answer, so the lines below run either way and
    // the address can't stay marked as running.
    const answer = await window.vellDesktop.themes
      .installFromUrl(url)
      .catch((reason) => ({ ok: false as const, error: formatIpcError(reason) }))
    // Taken out before the answer is looked at, so after a failure the button can be pressed
    // again.
    setRunning((urls) => new Set([...urls].filter((one) => one !== url)))
    if (!answer.ok) return setError(answer.error)
    setInstalled((urls) => new Set(urls).add(url))
    // Doesn't depend on the dialog: a theme that arrives after it was closed is still registered,
    // and chosen if the choice is unchanged.
    arrive(answer.theme)
  }
  return { running, installed, error, install }
}

type Installs = ReturnType<typeof useInstalls>

/** The themes that others share, each drawn in its own colours. */
export function ThemeGallery({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation()
  const gallery = useGallery()
  const installs = useInstalls()
  // Kept here and not in the list, which is unmounted while details are shown. Otherwise going
  // back would shrink it to the first page, perhaps without the card one came from.
  const [visibleCount, setVisibleCount] = useState(GALLERY_PAGE_SIZE)
  const [detail, setDetail] = useState<GalleryTheme | null>(null)
  // The theme whose details were just left. The list scrolls to it and marks its button for the
  // focus.
  const [left, setLeft] = useState<GalleryTheme | null>(null)
  // Must note the theme before the detail is cleared from the next render. Escape takes this way
  // too while details are open, and closes the dialog only from the list.
  const back = () => {
    setLeft(detail)
    setDetail(null)
  }

  return (
    <DialogOverlay onBackdrop={onClose}>
      <DialogBox
        key={detail?.url ?? ''}
        wide
        prompt={detail?.name ?? t('themes.gallery.title')}
        closeTitle={t('common.close')}
        onCancel={onClose}
        onEscape={detail ? back : onClose}
      >
        {detail ? (
          <ThemeDetail theme={detail} installs={installs} onBack={back} />
        ) : (
          <>
            <p className="muted small">{t('themes.gallery.subtitle')}</p>
            {gallery === null && <p className="muted">{t('themes.gallery.loading')}</p>}
            {gallery && 'error' in gallery && (
              <p role="alert" className="notice error">
                {t('themes.gallery.loadError', { error: gallery.error })}
              </p>
            )}
            {gallery && 'themes' in gallery && (
              <GalleryList
                themes={gallery.themes}
                visibleCount={visibleCount}
                left={left}
                installs={installs}
                onShowMore={() => setVisibleCount((count) => count + GALLERY_PAGE_SIZE)}
                onOpen={setDetail}
              />
            )}
          </>
        )}
        {installs.error && (
          <div className="dialog-actions">
            <p role="alert" className="notice error small">
              {installs.error}
            </p>
          </div>
        )}
      </DialogBox>
    </DialogOverlay>
  )
}

/**
 * Draws the first visibleCount cards. It mounts anew on each return from the details, which is
 * what makes its scroll effect run again.
 */
function GalleryList({
  themes,
  visibleCount,
  left,
  installs,
  onShowMore,
  onOpen,
}: {
  themes: GalleryTheme[]
  visibleCount: number
  /** Where to go on, after a look at its details. */
  left: GalleryTheme | null
  installs: Installs
  onShowMore: () => void
  onOpen: (theme: GalleryTheme) => void
}) {
  const { t } = useTranslation()
  const list = useRef<HTMLUListElement>(null)
  // With 30 themes this is 18, then 6, then -6 as the count goes 12, 24, 36; the button goes away
  // once nothing is hidden.
  const hiddenCount = themes.length - visibleCount
  // A layout effect scrolls before the browser paints, so the list doesn't flash at its top first.
  // On the first opening no card is marked and nothing happens.
  useLayoutEffect(() => {
    list.current?.querySelector('[data-autofocus]')?.scrollIntoView({ block: 'center' })
  }, [])
  // Stands after the hooks, since they have to run in the same order in every render.
  if (themes.length === 0) return <p className="muted">{t('themes.gallery.empty')}</p>
  return (
    <>
      <ul ref={list} className="theme-gallery">
        {themes.slice(0, visibleCount).map((theme, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: an index may name a theme twice
          <li key={at} className="card">
            {theme.theme && <ThemePreview theme={theme.theme} />}
            <div className="settings-line">
              <button
                type="button"
                className="link theme-gallery-name truncate"
                data-autofocus={theme === left || undefined}
                aria-label={t('themes.gallery.viewDetailsAria', { name: theme.name })}
                onClick={() => onOpen(theme)}
              >
                {theme.name}
              </button>
              <span className="badge">{t(`themes.kind.${theme.kind}`)}</span>
              <InstallButton theme={theme} installs={installs} />
            </div>
            <Author theme={theme} />
            {theme.description && <p className="theme-gallery-text small">{theme.description}</p>}
          </li>
        ))}
      </ul>
      {hiddenCount > 0 && (
        <button type="button" onClick={onShowMore}>
          {t('themes.gallery.showMore', { count: hiddenCount })}
        </button>
      )}
    </>
  )
}

const Author = ({ theme: { author } }: { theme: GalleryTheme }) =>
  author ? (
    <p className="muted small truncate">
      <User className="theme-gallery-author" /> {author}
    </p>
  ) : null

/**
 * Finds its state by address, so two cards with the same address change together. Running and
 * installed both disable it, which keeps one address from being fetched twice at once.
 */
function InstallButton({ theme, installs }: { theme: GalleryTheme; installs: Installs }) {
  const { t } = useTranslation()
  const isRunning = installs.running.has(theme.url)
  const isInstalled = installs.installed.has(theme.url)
  return (
    <button
      type="button"
      className="theme-gallery-install"
      disabled={isRunning || isInstalled}
      onClick={() => installs.install(theme)}
    >
      {isRunning
        ? t('themes.gallery.installingLabel')
        : isInstalled
          ? t('common.installed')
          : t('common.install')}
    </button>
  )
}

/**
 * Preview, description and screenshot appear only if the entry has them. The install button uses
 * the same state as the list's.
 */
function ThemeDetail({
  theme,
  installs,
  onBack,
}: {
  theme: GalleryTheme
  installs: Installs
  onBack: () => void
}) {
  const { t } = useTranslation()
  return (
    <>
      <div className="settings-line">
        <IconButton title={t('themes.gallery.backAriaLabel')} onClick={onBack}>
          <ArrowLeft />
        </IconButton>
        <span className="muted small theme-gallery-name">{t('themes.gallery.detailSubtitle')}</span>
        <span className="badge">{t(`themes.kind.${theme.kind}`)}</span>
        <InstallButton theme={theme} installs={installs} />
      </div>
      {theme.theme && <ThemePreview theme={theme.theme} detail />}
      <Author theme={theme} />
      {theme.description && <p className="dialog-text">{theme.description}</p>}
      {theme.screenshotUrl && <Screenshot name={theme.name} url={theme.screenshotUrl} />}
    </>
  )
}

/**
 * Fetches the picture through the desktop bridge and shows it as a data URI, not by putting the
 * address into the img element.
 */
function Screenshot({ name, url }: { name: string; url: string }) {
  const { t } = useTranslation()
  // Null while loading. A refused answer and a rejected call both become "failed", since the text
  // shown is the same.
  const [image, setImage] = useState<{ dataUri: string } | 'failed' | null>(null)
  useEffect(() => {
    // Belongs to one run of the effect: when the address changes or the view closes, the answer to
    // the old request is ignored.
    let isWanted = true
    window.vellDesktop.themes
      .galleryImage(url)
      .catch(() => ({ ok: false as const }))
      .then((answer) => {
        if (isWanted) setImage(answer.ok ? answer : 'failed')
      })
    return () => {
      isWanted = false
    }
  }, [url])
  return (
    <>
      <h3>{t('themes.gallery.authorScreenshotLabel')}</h3>
      {image === null ? (
        <p className="muted">{t('themes.gallery.screenshotLoading')}</p>
      ) : image === 'failed' ? (
        <p className="muted">{t('themes.gallery.screenshotError')}</p>
      ) : (
        <img
          className="theme-gallery-screenshot"
          src={image.dataUri}
          alt={t('themes.gallery.screenshotAlt', { name })}
        />
      )}
    </>
  )
}
