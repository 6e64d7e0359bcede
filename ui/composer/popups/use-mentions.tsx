import { File } from 'lucide-react'
import { type RefObject, useEffect, useMemo, useState } from 'react'
import type { FileSearchResult } from '../../../shared/types/files'
import { isPointerMovement } from '../../controls/pointer-movement'
import { rankFileResults } from '../../files/search-results'
import { useTranslation } from '../../i18n'
import { detectMention, type Mention, typeText } from '../text/edit-field'
import { ComposerPopup } from './popup'
import { useOptionList } from './use-option-list'

const SEARCH_DELAY_MS = 120
const MAX_MENTION_RESULTS = 10
const NO_FILES: FileSearchResult[] = []

/** Offers files of the workspace for the "@" word at the caret. */
export function useMentions(field: RefObject<HTMLTextAreaElement | null>) {
  const { t } = useTranslation()
  const [mention, setMention] = useState<Mention | null>(null)
  const [found, setFound] = useState(NO_FILES)
  // While a newer answer is awaited, the best of what is there comes first.
  const files = useMemo(
    () =>
      mention ? rankFileResults(found, mention.query).slice(0, MAX_MENTION_RESULTS) : NO_FILES,
    [found, mention],
  )

  useEffect(() => {
    if (!mention?.query) {
      setFound(NO_FILES)
      return
    }
    let isCurrent = true
    const timer = setTimeout(async () => {
      const answer = await window.vellDesktop.files.search(mention.query).catch(() => NO_FILES)
      if (isCurrent) setFound(answer)
    }, SEARCH_DELAY_MS)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [mention])

  const close = () => setMention(null)

  function choose({ relativePath }: FileSearchResult) {
    if (field.current && mention) {
      typeText(field.current, `@${relativePath} `, mention.start, field.current.selectionEnd)
    }
    close()
  }

  const list = useOptionList(files, { choose, close })
  return {
    list,
    close,
    follow: (text: HTMLTextAreaElement) => setMention(detectMention(text)),
    /** A choice replaces what stands before the caret, which must not leave the word. */
    followCaret: (text: HTMLTextAreaElement) => {
      if (mention && detectMention(text)?.start !== mention.start) close()
    },
    popup: list.isOpen && (
      <ComposerPopup
        list={list}
        label={t('palette.sections.files')}
        hints={[t('chat.mentionPopup.insertHint')]}
      >
        {files.map((file, index) => (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the field keeps the focus and has the keys
          // biome-ignore lint/a11y/useFocusableInteractive: the field points to the active option
          <div
            key={file.path}
            id={list.optionId(index)}
            className="result-row"
            role="option"
            aria-selected={index === list.index}
            onMouseDown={(event) => event.preventDefault()}
            onMouseMove={(event) => isPointerMovement(event) && list.setIndex(index)}
            onClick={() => choose(file)}
          >
            <File />
            <span className="result-name">{file.name}</span>
            <span className="result-detail truncate">{file.relativePath}</span>
          </div>
        ))}
      </ComposerPopup>
    ),
  }
}
