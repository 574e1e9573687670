import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { GetKeyButton } from '#renderer/platform/design/get-key-button.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { joinSentences } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { type ModelApiFormat, modelApiFormats } from '#shared/model-api/model-api-format.ts';
import {
  contextWindowRange,
  type CustomModelInput,
  type ModelValidationFailure,
  type SaveCustomModelResult,
  type SavedCustomModel,
  type ServerModels,
} from '#shared/models/custom-models.ts';
import { Capability, ModelDetails } from './model-details.tsx';
import { ModelNameField } from './model-name-field.tsx';
import { mapModelValidationError } from './model-validation.ts';
import { listProviders, otherServer } from './providers.ts';
import {
  useBackgroundModels,
  useLocalServers,
  useSaveModel,
  useServerModels,
  useSetBackgroundModel,
} from './use-custom-models.ts';

export interface ModelDialogRequest {
  /** The model to edit. It is absent when adding one. */
  saved?: SavedCustomModel;
  onSaved?: (modelKey: string) => void;
}

export type ModelForm = Omit<CustomModelInput, 'contextWindow'> & { contextWindow: string };

export default function ModelDialog(props: ModelDialogRequest & { onClose: () => void }) {
  const { saved, onSaved, onClose } = props;
  const [form, setForm] = useState(() => toForm(saved));
  const [isChecked, setIsChecked] = useState(false);
  const local = useLocalServers(!saved);
  const providers = listProviders(local);
  const [provider, setProvider] = useState(saved && otherServer);
  const isLocal = local.some(({ address }) => address === provider);
  const [isMoreOpen, setIsMoreOpen] = useState(saved !== undefined);
  const save = useSaveModel();
  const serverModels = useServerModels();
  const backgroundModels = useBackgroundModels();
  const setBackgroundModel = useSetBackgroundModel();
  const wasForBackground = backgroundModels?.includes(saved?.key ?? '') ?? false;
  const [isForBackground = wasForBackground, setIsForBackground] = useState<boolean>();
  const errors = findFormErrors(form);
  const shownErrors = isChecked ? errors : {};
  const { name: providerName = '', keyPage } =
    providers.find(({ address }) => address === form.address) ?? {};
  const answer = save.data ?? serverModels.data;
  const failure = answer && 'code' in answer ? answer : undefined;
  const isAddressShown = provider === otherServer || isMoreOpen;
  const isKeyShown = !isLocal || isMoreOpen;
  // The provider is asked for its models before the user has entered a key.
  const isKeyAwaited = failure?.code === 'API_KEY_REQUIRED' && !isChecked;
  const failureWords =
    failure && !isKeyAwaited ? describeFailure(failure, keyPage && providerName) : undefined;
  const failedFields = {
    address: failure?.code === 'ENDPOINT_UNREACHABLE' && isAddressShown && !keyPage,
    apiKey: failure?.code.startsWith('API_KEY') === true && isKeyShown,
    model: failure?.code === 'MODEL_INVALID',
  };
  const isFieldAtFault = Object.values(failedFields).some(Boolean);

  const change = (fields: Partial<ModelForm>): void => {
    // What the server said of the earlier values no longer holds.
    if (!save.isPending) save.reset();
    if ('address' in fields || 'apiKey' in fields || 'format' in fields) serverModels.reset();
    setForm((old) => ({ ...old, ...fields }));
  };
  const loadServerModels = ({ key, address, apiKey, format } = form): void => {
    const fillIn = (listed: ServerModels | ModelValidationFailure): void => {
      if ('code' in listed || listed.names.length !== 1) return;
      const [name = ''] = listed.names;
      setForm((old) => (old.model || old.address !== address ? old : { ...old, model: name }));
    };
    serverModels.mutate({ key, address, apiKey, format }, { onSuccess: fillIn });
  };
  /** Asks the server for its models, unless it has listed them and one is chosen. */
  const askAgain = (): void => {
    if (form.address.trim() && (serverModels.isIdle || !form.model.trim())) loadServerModels();
  };
  const chooseProvider = (chosen: string): void => {
    setProvider(chosen);
    const { format = form.format } = providers.find(({ address }) => address === chosen) ?? {};
    const address = chosen === otherServer ? '' : chosen;
    const models = local.find((server) => server.address === chosen)?.models ?? [];
    const model = models.find((name) => !name.includes('embed')) ?? '';
    // The key that was entered for one provider must not reach another.
    const fields = { address, format, model, apiKey: '' };
    change(fields);
    if (address) loadServerModels({ ...form, ...fields });
  };
  const finish = (result: SaveCustomModelResult): void => {
    if ('code' in result) return;
    toast.success(t('customModels.saved', { modelName: form.model.trim() }));
    // A changed address or key has to reach the services too.
    if (isForBackground || wasForBackground)
      setBackgroundModel.mutate({ key: result.key, isUsed: isForBackground });
    onSaved?.(result.key);
    onClose();
  };
  const submit = (): void => {
    setIsChecked(true);
    // The server says which models there are, or why there are none.
    if (form.address.trim() && !form.model.trim()) loadServerModels();
    if (save.isPending || !provider || Object.values(errors).some(Boolean)) return;
    trySaving(form);
  };
  const trySaving = (fields: ModelForm): void =>
    save.mutate(
      { ...fields, contextWindow: Number(fields.contextWindow), detects: !isMoreOpen },
      { onSuccess: finish },
    );
  const workingFormat = failure?.workingFormat;
  const useWorkingFormat = (format: ModelApiFormat): void => {
    change({ format });
    trySaving({ ...form, format });
  };
  return (
    <FormDialog
      title={saved ? t('customModels.edit', { modelName: saved.model }) : t('customModels.add')}
      description={t('customModels.form.description')}
      action={t('customModels.save')}
      error={save.isError ? failureText(save.error) : isFieldAtFault ? undefined : failureWords}
      isBusy={save.isPending}
      otherWay={
        workingFormat && (
          <Button onClick={() => useWorkingFormat(workingFormat)}>
            {t('customModels.useFormat', { format: modelApiFormats[workingFormat].name })}
          </Button>
        )
      }
      onSubmit={submit}
      onClose={onClose}
    >
      {!saved && (
        <Select
          label={t('customModels.form.provider')}
          placeholder={t('customModels.form.provider.choose')}
          value={provider}
          error={isChecked && !provider ? t('customModels.form.provider.missing') : undefined}
          options={providers.map(({ name, address }) => ({ value: address, label: name }))}
          onChange={chooseProvider}
        />
      )}
      {provider && (
        <>
          {isAddressShown && (
            <TextField
              label={t('customModels.form.address')}
              type="url"
              placeholder="https://api.example.com/v1"
              spellCheck={false}
              value={form.address}
              error={failedFields.address ? failureWords : shownErrors.address}
              onChange={({ target }) => change({ address: target.value })}
              onBlur={askAgain}
            />
          )}
          {isKeyShown && (
            <TextField
              label={t('customModels.form.apiKey')}
              type="password"
              autoComplete="off"
              hint={t(
                saved?.hasApiKey
                  ? 'customModels.form.apiKey.kept'
                  : 'customModels.form.apiKey.hint',
              )}
              value={form.apiKey}
              error={failedFields.apiKey ? failureWords : undefined}
              onChange={({ target }) => change({ apiKey: target.value })}
              onBlur={askAgain}
            />
          )}
          {keyPage && (
            <GetKeyButton name={providerName} page={keyPage} className="-mt-2 self-start" />
          )}
          <ModelNameField
            value={form.model}
            error={
              failedFields.model
                ? failureWords
                : failure || serverModels.isPending
                  ? undefined
                  : shownErrors.model
            }
            offered={
              serverModels.data && 'names' in serverModels.data
                ? serverModels.data.names
                : undefined
            }
            onFocus={askAgain}
            onChange={(model) => change({ model })}
          />
          {isMoreOpen ? (
            <ModelDetails form={form} errors={shownErrors} onChange={change} />
          ) : (
            <Button kind="quiet" className="self-start" onClick={() => setIsMoreOpen(true)}>
              {t('customModels.form.more')}
            </Button>
          )}
          {backgroundModels && (
            <Capability
              label={t('customModels.form.background')}
              hint={t('customModels.form.background.hint')}
              isOn={isForBackground}
              onChange={setIsForBackground}
            />
          )}
        </>
      )}
    </FormDialog>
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

/** Says why the server cannot be used. The address of a well-known provider is right, so the connection must fail. */
function describeFailure(
  { code, detail = '' }: ModelValidationFailure,
  knownProvider: string | undefined,
): string | undefined {
  if (code === 'ENDPOINT_UNREACHABLE' && knownProvider) {
    return t('customModels.errorNoConnection', { name: knownProvider });
  }
  const name = mapModelValidationError(code);
  const text = name && t(`customModels.${name}`);
  // These details are whole sentences that say the same with the server's name and words.
  if (code === 'ENDPOINT_UNREACHABLE' || code === 'API_KEY_INVALID') return detail || text;
  // Here the form itself shows what to do.
  const isClear = ['API_KEY_REQUIRED', 'MODEL_INVALID', 'FORMAT_UNSUITABLE'].includes(code);
  return isClear ? text : text && joinSentences([text, detail]);
}
