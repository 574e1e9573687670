import { useMutation } from '@tanstack/react-query';
import { FolderOpen } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import type { MarketParameter } from '#shared/mcp/market.ts';

interface ParameterFieldsProps {
  parameters: readonly MarketParameter[];
  values: Readonly<Record<string, string>>;
  /** The parameters that have a stored value, which pages never see. */
  savedKeys?: readonly string[];
  /** Marks the required fields that are still empty. */
  isChecked: boolean;
  onChange: (values: Record<string, string>) => void;
}

/** Asks for the values that a connector needs, such as an API key. */
export function ParameterFields(props: ParameterFieldsProps) {
  const { parameters, values, savedKeys = [], isChecked, onChange } = props;
  const localized = useLocalized();
  const missing = findMissingParameters(parameters, values, savedKeys);
  return parameters.map((parameter, index) => {
    const { key, placeholder, sensitive, required, kind } = parameter;
    const isSaved = savedKeys.includes(key);
    const label = localized(parameter.label, parameter.label_zh) || key;
    const hint = localized(parameter.description, parameter.description_zh);
    const isMissing = isChecked && missing.includes(key);
    const change = (value: string): void => onChange({ ...values, [key]: value });
    const field = (
      <TextField
        key={key}
        // Otherwise the link to the provider, which comes first, would get the focus.
        autoFocus={index === 0}
        label={required ? label : t('connectors.parameter.optional', { label })}
        type={sensitive ? 'password' : 'text'}
        autoComplete="off"
        spellCheck={false}
        placeholder={isSaved ? t('connectors.form.saved') : placeholder}
        hint={hint || undefined}
        // The error takes the place of the hint, which is needed most when the value is missing.
        error={isMissing ? `${t('connectors.parameter.missing')} ${hint}`.trim() : undefined}
        value={values[key] ?? ''}
        onChange={({ target }) => change(target.value)}
      />
    );
    if (kind !== 'folder') return field;
    return (
      <div key={key} className="flex flex-col items-start gap-2 *:first:w-full">
        {field}
        <ChooseFolderButton title={label} onChoose={change} />
      </div>
    );
  });
}

interface ChooseFolderButtonProps {
  title: string;
  onChoose: (folder: string) => void;
}

function ChooseFolderButton({ title, onChoose }: ChooseFolderButtonProps) {
  const choose = useMutation({
    ...useRpc().files.selectFilesAndFolders.mutationOptions(),
    onSuccess: ({ paths: [chosen] }) => chosen && onChoose(chosen.path),
  });
  return (
    <Button
      icon={FolderOpen}
      isBusy={choose.isPending}
      onClick={() => choose.mutate({ type: 'folders', title, multiSelect: false })}
    >
      {t('connectors.parameter.chooseFolder')}
    </Button>
  );
}

export function findMissingParameters(
  parameters: readonly MarketParameter[],
  values: Readonly<Record<string, string>>,
  savedKeys: readonly string[] = [],
): string[] {
  return parameters
    .filter(({ key, required }) => required && !values[key]?.trim() && !savedKeys.includes(key))
    .map(({ key }) => key);
}

/** Leaves out the fields that the user has left empty. */
export function toFilledValues(values: Readonly<Record<string, string>>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(values).flatMap(([key, value]) => (value.trim() ? [[key, value.trim()]] : [])),
  );
}
