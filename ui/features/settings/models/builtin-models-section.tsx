import './models.css'
import { ChevronRight, RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { agentEngineLabel, DEFAULT_AGENT_ENGINE_LABEL } from '../../../../shared/agent/engine'
import type { BuiltinModel, BuiltinProvider } from '../../../../shared/types/extensions'
import { CopyButton } from '../../../controls/copy-button'
import { IconButton } from '../../../controls/icon-button'
import { MoreItems } from '../../../controls/more-items'
import { SearchField } from '../../../controls/search-field'
import { useTranslation } from '../../../i18n'
import { RichText } from '../../../rich-text'
import { useAppStore } from '../../../store'
import { filterProviders, formatTokenCount } from './builtin-providers'

/** The search finds the others. */
const MAX_MODELS = 500

/** What ships with the agent itself, and which of it can be used. */
export function BuiltinModelsSection() {
  const { t } = useTranslation()
  const report = useAppStore((state) => state.builtinModels)
  const error = useAppStore((state) => state.builtinModelsError)
  const isLoading = useAppStore((state) => state.builtinModelsLoading)
  const { loadBuiltinModels } = useAppStore.getState()
  const [query, setQuery] = useState('')

  useEffect(() => {
    void loadBuiltinModels()
  }, [loadBuiltinModels])

  const ready = report?.providers.filter((provider) => provider.ready).length ?? 0
  return (
    <div className="models-settings">
      <div className="settings-line">
        <p className="muted small models-intro">
          <RichText
            text="builtinModels.description"
            values={{ engine: agentEngineLabel(report?.engine) ?? DEFAULT_AGENT_ENGINE_LABEL }}
            elements={{ code: <code /> }}
          />
        </p>
        <IconButton
          title={t('builtinModels.refreshTitle')}
          disabled={isLoading}
          onClick={() => loadBuiltinModels(true)}
        >
          <RefreshCw className={isLoading ? 'spinning' : ''} />
        </IconButton>
      </div>
      <SearchField
        placeholder={t('builtinModels.searchPlaceholder')}
        query={query}
        onQuery={setQuery}
      />
      {report && !error && (
        <p className="muted small">
          {t('builtinModels.counts', { ready, other: report.providers.length - ready })}
        </p>
      )}
      {error ? (
        <>
          <div role="alert" className="notice warning">
            <p>{t('builtinModels.loadError')}</p>
            <p className="small">{error}</p>
          </div>
          <button type="button" onClick={() => loadBuiltinModels(true)}>
            {t('common.retry')}
          </button>
        </>
      ) : report ? (
        <Providers providers={report.providers} query={query.trim()} />
      ) : (
        isLoading && <p className="muted">{t('builtinModels.loading')}</p>
      )}
    </div>
  )
}

/** A search opens all that it finds; else one is open at a time. */
function Providers({ providers, query }: { providers: BuiltinProvider[]; query: string }) {
  const { t } = useTranslation()
  const [openId, setOpenId] = useState<string | null>(null)
  const [collapsed, setCollapsed] = useState({ query, ids: new Set<string>() })
  if (collapsed.query !== query) setCollapsed({ query, ids: new Set() })
  const found = filterProviders(providers, query)

  if (providers.length === 0) return <p className="muted">{t('builtinModels.empty')}</p>
  if (found.length === 0)
    return <p className="muted">{t('builtinModels.emptySearch', { query })}</p>

  const isOpen = (id: string) => (query ? !collapsed.ids.has(id) : id === openId)
  const toggle = (id: string) => {
    if (!query) return setOpenId(isOpen(id) ? null : id)
    const others = [...collapsed.ids].filter((one) => one !== id)
    setCollapsed({ query, ids: new Set(isOpen(id) ? [...others, id] : others) })
  }
  const rows = (listed: BuiltinProvider[]) =>
    listed.map((provider) => (
      <ProviderRow
        key={provider.id}
        provider={provider}
        isOpen={isOpen(provider.id)}
        onToggle={() => toggle(provider.id)}
      />
    ))
  if (query) return rows(found)
  const groups = [
    { heading: 'builtinModels.readyHeading', listed: found.filter(({ ready }) => ready) },
    { heading: 'builtinModels.notReadyHeading', listed: found.filter(({ ready }) => !ready) },
  ] as const
  return groups.map(
    ({ heading, listed }) =>
      listed.length > 0 && (
        <section key={heading} className="models-group">
          <h3>{t(heading, { count: listed.length })}</h3>
          {rows(listed)}
        </section>
      ),
  )
}

function ProviderRow({
  provider: { id, ready, models },
  isOpen,
  onToggle,
}: {
  provider: BuiltinProvider
  isOpen: boolean
  onToggle: () => void
}) {
  const { t } = useTranslation()
  return (
    <div>
      <button
        type="button"
        className="quiet models-provider"
        aria-expanded={isOpen}
        onClick={onToggle}
      >
        <ChevronRight className="disclosure" />
        <code>{id}</code>
        <span className={`badge ${ready ? 'success' : ''}`}>
          {t(ready ? 'builtinModels.ready' : 'builtinModels.notReady')}
        </span>
        <span className="muted small">
          {t('builtinModels.modelCount', { count: models.length })}
        </span>
      </button>
      {isOpen &&
        (models.length === 0 ? (
          <p className="muted small">{t('builtinModels.noModels')}</p>
        ) : (
          <>
            {models.slice(0, MAX_MODELS).map((model) => (
              <ModelRow key={model.id} providerId={id} model={model} />
            ))}
            <MoreItems count={models.length - MAX_MODELS} />
          </>
        ))}
    </div>
  )
}

function ModelRow({ providerId, model }: { providerId: string; model: BuiltinModel }) {
  const { t } = useTranslation()
  return (
    <div className="settings-line models-model small">
      <span>{model.name}</span>
      <code className="muted">{model.id}</code>
      <span className="muted">
        {t('builtinModels.modelMeta', {
          ctx: formatTokenCount(model.contextWindow),
          maxOut: formatTokenCount(model.maxTokens),
        })}
      </span>
      {model.reasoning && <span className="badge">{t('builtinModels.tags.reasoning')}</span>}
      {model.images && <span className="badge">{t('builtinModels.tags.images')}</span>}
      <CopyButton text={`${providerId}/${model.id}`} />
    </div>
  )
}
