import { useTranslation } from '../i18n'

/** Files that git doesn't know yet: only what is checked gets into a commit. */
export function NewFilesField({
  files,
  chosen,
  disabled = false,
  onChange,
}: {
  files: readonly string[]
  chosen: readonly string[]
  disabled?: boolean
  onChange: (chosen: string[]) => void
}) {
  const { t } = useTranslation()
  if (files.length === 0) return null
  const leftOut = files.filter((path) => !chosen.includes(path)).length
  const choose = (path: string, isChosen: boolean) =>
    onChange(files.filter((file) => (file === path ? isChosen : chosen.includes(file))))
  return (
    <fieldset disabled={disabled}>
      <legend>{t('conveyor.dialog.newFilesLabel')}</legend>
      <div className="git-dialog-files">
        {files.map((path) => (
          <label key={path}>
            <input
              type="checkbox"
              checked={chosen.includes(path)}
              onChange={(event) => choose(path, event.target.checked)}
            />
            <span className="truncate mono small" title={path}>
              {path}
            </span>
          </label>
        ))}
      </div>
      {leftOut > 0 && (
        <p className="notice warning small" role="status">
          {t('conveyor.dialog.newFilesLeftOut', { count: leftOut })}
        </p>
      )}
    </fieldset>
  )
}
