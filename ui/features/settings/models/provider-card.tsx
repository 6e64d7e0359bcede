import { Plus, Trash2 } from 'lucide-react'
import type { ModelConfig } from '../../../../shared/types/extensions'
import { unlessDoubled } from '../../../controls/double-click'
import { IconButton } from '../../../controls/icon-button'
import { SelectField } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import { type CustomProviderRow, withImageInput } from '../../../model/agent-models/models-config'

export const API_OPTIONS = [
  'openai-completions',
  'openai-responses',
  'anthropic-messages',
  'google-generative-ai',
] as const

export function ProviderCard({
  row,
  onChange,
  onRemove,
}: {
  row: CustomProviderRow
  onChange: (row: CustomProviderRow) => void
  onRemove: () => void
}) {
  const { t } = useTranslation()
  const { key, baseUrl, api, apiKey, compat, models } = row
  const isListed = API_OPTIONS.some((option) => option === api)
  return (
    <fieldset className="card provider-card" aria-label={key}>
      <div className="settings-line models-head">
        <TextField
          value={key}
          placeholder={t('customModels.providerKeyPlaceholder')}
          onChange={(value) => onChange({ ...row, key: value })}
        />
        <IconButton title={t('customModels.removeProviderTitle')} onClick={onRemove}>
          <Trash2 />
        </IconButton>
      </div>
      <div className="settings-line">
        <TextField
          value={baseUrl}
          placeholder={t('customModels.baseUrlPlaceholder')}
          onChange={(value) => onChange({ ...row, baseUrl: value })}
        />
        <SelectField
          value={api}
          label="API"
          onChange={(chosen) => onChange({ ...row, api: chosen })}
        >
          {!isListed && <option value={api}>{api}</option>}
          {API_OPTIONS.map((option) => (
            <option key={option}>{option}</option>
          ))}
        </SelectField>
        <CheckField
          label={t('customModels.supportsReasoningEffortLabel')}
          checked={compat?.supportsReasoningEffort === true}
          onChange={(supportsReasoningEffort) =>
            onChange({ ...row, compat: { ...compat, supportsReasoningEffort } })
          }
        />
      </div>
      <TextField
        type="password"
        value={apiKey}
        placeholder={t('customModels.apiKeyPlaceholder')}
        onChange={(value) => onChange({ ...row, apiKey: value })}
      />
      {models.map((model, at) => (
        <ModelLine
          // biome-ignore lint/suspicious/noArrayIndexKey: its id is being typed
          key={at}
          model={model}
          onChange={(changed) => onChange({ ...row, models: models.with(at, changed) })}
          onRemove={() => onChange({ ...row, models: models.toSpliced(at, 1) })}
        />
      ))}
      <button type="button" onClick={() => onChange({ ...row, models: [...models, { id: '' }] })}>
        <Plus />
        {t('customModels.addModelButton')}
      </button>
    </fieldset>
  )
}

function ModelLine({
  model,
  onChange,
  onRemove,
}: {
  model: ModelConfig
  onChange: (model: ModelConfig) => void
  onRemove: () => void
}) {
  const { t } = useTranslation()
  const changeNumber = (field: 'contextWindow' | 'maxTokens', text: string) => {
    const { [field]: _, ...rest } = model
    onChange(text ? { ...rest, [field]: Number(text) } : rest)
  }
  return (
    <div className="model-line">
      <div className="settings-line models-head">
        <TextField
          value={model.id}
          placeholder={t('customModels.modelIdPlaceholder')}
          onChange={(id) => onChange({ ...model, id })}
        />
        <TextField
          value={typeof model.name === 'string' ? model.name : ''}
          placeholder={t('customModels.modelNamePlaceholder')}
          onChange={(name) => onChange({ ...model, name })}
        />
        <IconButton title={t('customModels.removeModelTitle')} onClick={unlessDoubled(onRemove)}>
          <Trash2 />
        </IconButton>
      </div>
      <div className="settings-line small">
        {(['contextWindow', 'maxTokens'] as const).map((field) => (
          <label key={field}>
            {t(`customModels.${field}Label`)}
            <input
              type="number"
              value={model[field] ?? ''}
              onChange={({ target }) => changeNumber(field, target.value)}
            />
          </label>
        ))}
        <CheckField
          label={t('customModels.reasoningLabel')}
          checked={model.reasoning === true}
          onChange={(reasoning) => onChange({ ...model, reasoning })}
        />
        <CheckField
          label={t('customModels.visionLabel')}
          checked={Array.isArray(model.input) && model.input.includes('image')}
          onChange={(hasVision) =>
            onChange({ ...model, input: withImageInput(model.input, hasVision) })
          }
        />
      </div>
    </div>
  )
}

const TextField = ({
  value,
  placeholder,
  onChange,
  type = 'text',
}: {
  value: string
  placeholder: string
  onChange: (value: string) => void
  type?: 'text' | 'password'
}) => (
  <input
    type={type}
    value={value}
    placeholder={placeholder}
    aria-label={placeholder}
    autoComplete="off"
    spellCheck={false}
    onChange={({ target }) => onChange(target.value)}
  />
)

const CheckField = ({
  label,
  checked,
  onChange,
}: {
  label: string
  checked: boolean
  onChange: (checked: boolean) => void
}) => (
  <label>
    <input type="checkbox" checked={checked} onChange={({ target }) => onChange(target.checked)} />
    {label}
  </label>
)
