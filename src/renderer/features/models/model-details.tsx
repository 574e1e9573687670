import { TextField } from '#renderer/platform/design/field.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { modelApiFormats } from '#shared/model-api/model-api-format.ts';
import type { ModelForm } from './model-dialog.tsx';

const formatOptions = (['openai', 'openai_responses', 'anthropic'] as const).map((value) => ({
  value,
  label: modelApiFormats[value].name,
}));

interface ModelDetailsProps {
  form: ModelForm;
  errors: Partial<Record<keyof ModelForm, string>>;
  onChange: (fields: Partial<ModelForm>) => void;
}

/** The settings that are otherwise detected when the model is saved. */
export function ModelDetails({ form, errors, onChange }: ModelDetailsProps) {
  return (
    <div className="grid grid-cols-2 gap-4">
      <Select
        label={t('customModels.form.format')}
        value={form.format}
        hint={t('customModels.form.format.hint')}
        options={formatOptions}
        onChange={(format) => onChange({ format })}
      />
      <TextField
        label={t('customModels.form.contextWindow')}
        hint={t('customModels.form.contextWindow.hint')}
        inputMode="numeric"
        value={form.contextWindow}
        error={errors.contextWindow}
        onChange={({ target }) => onChange({ contextWindow: target.value })}
      />
      <Capability
        label={t('customModels.form.vision')}
        hint={t('customModels.form.vision.hint')}
        isOn={form.isVl}
        onChange={(isVl) => onChange({ isVl })}
      />
      <Capability
        label={t('customModels.form.reasoning')}
        hint={t('customModels.form.reasoning.hint')}
        isOn={form.isReasoning}
        onChange={(isReasoning) => onChange({ isReasoning })}
      />
    </div>
  );
}

/** Renders a switch with its label and an explanation. */
export function Capability({ hint, ...props }: Parameters<typeof Switch>[0] & { hint: string }) {
  return (
    <div className="flex flex-col gap-1.5">
      <label className="flex items-center gap-2">
        <Switch {...props} />
        {props.label}
      </label>
      <p className="text-small text-muted">{hint}</p>
    </div>
  );
}
