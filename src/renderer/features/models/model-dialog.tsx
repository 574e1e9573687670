import { useId, useState } from 'react';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { joinSentences } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { modelApiFormats } from '#shared/model-api/model-api-format.ts';
import {
  contextWindowRange,
  type CustomModelInput,
  type SaveCustomModelResult,
  type SavedCustomModel,
} from '#shared/models/custom-models.ts';
import { mapModelValidationError } from './model-validation.ts';
import { useSaveModel, useServerModels } from './use-custom-models.ts';

export interface ModelDialogRequest {
  /** The model to edit. It is absent when adding one. */
  saved?: SavedCustomModel;
  onSaved?: (modelKey: string) => void;
}

type ModelForm = Omit<CustomModelInput, 'contextWindow'> & { contextWindow: string };

const formatOptions = (['openai', 'openai_responses', 'anthropic'] as const).map((value) => ({
  value,
  label: modelApiFormats[value].name,
}));

export default function ModelDialog(props: ModelDialogRequest & { onClose: () => void }) {
  const { saved, onSaved, onClose } = props;
  const [form, setForm] = useState(() => toForm(saved));
  const [isChecked, setIsChecked] = useState(false);
  const save = useSaveModel();
  const serverModels = useServerModels();
  const listId = useId();
  const offered = serverModels.data ?? [];
  const errors = findFormErrors(form);
  const shownErrors = isChecked ? errors : {};

  const change = (fields: Partial<ModelForm>): void => {
    // What the server said of the earlier values no longer holds.
    if (!save.isPending) save.reset();
    setForm((old) => ({ ...old, ...fields }));
  };
  const loadServerModels = (): void => {
    const { key, address, apiKey, format } = form;
    serverModels.mutate({ key, address, apiKey, format });
  };
  const finish = (result: SaveCustomModelResult): void => {
    if ('code' in result) return;
    toast.success(t('customModels.saved', { modelName: form.model.trim() }));
    onSaved?.(result.key);
    onClose();
  };
  const submit = (): void => {
    setIsChecked(true);
    if (save.isPending || Object.values(errors).some(Boolean)) return;
    save.mutate({ ...form, contextWindow: Number(form.contextWindow) }, { onSuccess: finish });
  };
  return (
    <FormDialog
      title={saved ? t('customModels.edit', { modelName: saved.model }) : t('customModels.add')}
      description={t('customModels.form.description')}
      action={t('customModels.save')}
      error={save.isError ? failureText(save.error) : describeFailure(save.data)}
      isBusy={save.isPending}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        label={t('customModels.form.address')}
        type="url"
        placeholder="https://api.example.com/v1"
        spellCheck={false}
        value={form.address}
        error={shownErrors.address}
        onChange={({ target }) => change({ address: target.value })}
      />
      <TextField
        label={t('customModels.form.apiKey')}
        type="password"
        autoComplete="off"
        hint={t(
          saved?.hasApiKey ? 'customModels.form.apiKey.kept' : 'customModels.form.apiKey.hint',
        )}
        value={form.apiKey}
        onChange={({ target }) => change({ apiKey: target.value })}
      />
      <TextField
        label={t('customModels.form.model')}
        list={listId}
        autoComplete="off"
        spellCheck={false}
        hint={
          offered.length > 0
            ? t('customModels.form.model.offered', { count: offered.length })
            : t('customModels.form.model.hint')
        }
        value={form.model}
        error={shownErrors.model}
        onFocus={loadServerModels}
        onChange={({ target }) => change({ model: target.value })}
      />
      <datalist id={listId}>
        {offered.map((name) => (
          <option key={name}>{name}</option>
        ))}
      </datalist>
      <div className="grid grid-cols-2 gap-4">
        <Select
          label={t('customModels.form.format')}
          value={form.format}
          hint={t('customModels.form.format.hint')}
          options={formatOptions}
          onChange={(format) => change({ format })}
        />
        <TextField
          label={t('customModels.form.contextWindow')}
          hint={t('customModels.form.contextWindow.hint')}
          inputMode="numeric"
          value={form.contextWindow}
          error={shownErrors.contextWindow}
          onChange={({ target }) => change({ contextWindow: target.value })}
        />
        <Capability
          label={t('customModels.form.vision')}
          hint={t('customModels.form.vision.hint')}
          isOn={form.isVl}
          onChange={(isVl) => change({ isVl })}
        />
        <Capability
          label={t('customModels.form.reasoning')}
          hint={t('customModels.form.reasoning.hint')}
          isOn={form.isReasoning}
          onChange={(isReasoning) => change({ isReasoning })}
        />
      </div>
    </FormDialog>
  );
}

function Capability({ hint, ...props }: Parameters<typeof Switch>[0] & { hint: string }) {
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

function toForm(saved: SavedCustomModel | undefined): ModelForm {
  const { key, address = '', model = '', format = 'openai', contextWindow = 128_000 } = saved ?? {};
  const { isVl = false, isReasoning = false } = saved ?? {};
  const server = { key, address, apiKey: '', format };
  return { ...server, model, contextWindow: String(contextWindow), isVl, isReasoning };
}

function findFormErrors(form: ModelForm): Partial<Record<keyof ModelForm, string>> {
  const { min, max } = contextWindowRange;
  const tokens = Number(form.contextWindow);
  const isInRange = Number.isInteger(tokens) && tokens >= min && tokens <= max;
  return {
    address: form.address.trim() ? undefined : t('customModels.form.address.missing'),
    model: form.model.trim() ? undefined : t('customModels.errorModelRequired'),
    contextWindow: isInRange ? undefined : t('customModels.form.contextWindow.invalid', { min }),
  };
}

function describeFailure(result: SaveCustomModelResult | undefined): string | undefined {
  if (!result || !('code' in result)) return undefined;
  const name = mapModelValidationError(result.code);
  return name && joinSentences([t(`customModels.${name}`), result.detail ?? '']);
}
