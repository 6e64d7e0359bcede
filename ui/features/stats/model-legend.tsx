/*
 * Gives the models their colours by rank and lists them with token counts and shares. The colour
 * map is built apart from the legend, so that the chart can use the same one.
 */
import type { ModelTokenUsage } from '../../../shared/types/sessions'
import { MoreRows } from '../../controls/more-items'
import { shownLine } from '../../controls/shown-line'
import { useTranslation } from '../../i18n'
import { cacheTokenUsage, formatCompact, totalTokenUsage } from './figures'

/**
 * Colours repeat after this many: the models at index 0 and 8 both get --model-0.
 */
const PALETTE_SIZE = 8
/** Session files can name any number. */
const MAX_MODELS = 100

/** In the order of the models, from the one used most. */
export type ModelColors = Map<string, string>

/**
 * A Map keeps the order of insertion, so whoever walks it meets the models by rank. Those past the
 * cap have no entry.
 */
export const colorModels = (models: ModelTokenUsage[]): ModelColors =>
  new Map(
    models
      .slice(0, MAX_MODELS)
      .map(({ model }, index) => [model, `var(--model-${index % PALETTE_SIZE})`]),
  )

/**
 * An empty name falls back to the model id as well, which ?? would not do.
 */
export const modelLabel = ({ name, model }: ModelTokenUsage): string => shownLine(name || model)

export function ModelLegend({
  models,
  colors,
}: {
  models: ModelTokenUsage[]
  colors: ModelColors
}) {
  const { t } = useTranslation()
  if (models.length === 0) return <p className="muted">{t('stats.modelLegend.empty')}</p>
  // Includes the models past the cap, so the shares are parts of the whole and the visible ones
  // can add up to less than 100%.
  const grandTotal = models.reduce((sum, usage) => sum + totalTokenUsage(usage), 0)
  // Without tokens the division would give NaN, hence the 0.
  const share = (usage: ModelTokenUsage) =>
    grandTotal > 0 ? (totalTokenUsage(usage) / grandTotal) * 100 : 0
  return (
    <ul className="model-legend">
      {models.slice(0, MAX_MODELS).map((usage) => (
        <li key={usage.model}>
          <span className="model-dot" style={{ background: colors.get(usage.model) }} />
          <span className="truncate" title={modelLabel(usage)}>
            {modelLabel(usage)}
          </span>
          <span className="muted small">
            {t('stats.modelLegend.tokenBreakdown', {
              input: formatCompact(usage.input),
              output: formatCompact(usage.output),
              cache: formatCompact(cacheTokenUsage(usage)),
            })}
          </span>
          <span className="model-share">{share(usage).toFixed(1)}%</span>
        </li>
      ))}
      <MoreRows count={models.length - MAX_MODELS} />
    </ul>
  )
}
