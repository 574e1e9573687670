import { Plus, X } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { SecretField } from './connector-form.ts';

interface SecretFieldsProps {
  label: string;
  fields: readonly SecretField[];
  /** False if the edit discards the stored values. */
  keepsStored?: boolean;
  onChange: (fields: SecretField[]) => void;
}

export function SecretFields(props: SecretFieldsProps) {
  const { label, fields, keepsStored = true, onChange } = props;
  const change = (id: number, change: Partial<SecretField>): void =>
    onChange(fields.map((field) => (field.id === id ? { ...field, ...change } : field)));
  const add = (): void => {
    const id = Math.max(-1, ...fields.map((field) => field.id)) + 1;
    onChange([...fields, { id, key: '', value: '' }]);
  };
  return (
    <fieldset className="flex flex-col items-start gap-2">
      <legend className="mb-1.5 font-medium">{label}</legend>
      {fields.map(({ id, key: name, value, storedKey }) => (
        <div key={id} className="flex w-full gap-2">
          <div className="flex-1">
            <TextField
              isLabelHidden
              label={t('connectors.form.secretName')}
              placeholder={t('connectors.form.secretName')}
              className="font-mono text-small"
              spellCheck={false}
              autoFocus={name === ''}
              value={name}
              onChange={({ target }) => change(id, { key: target.value })}
            />
          </div>
          <div className="flex-1">
            <TextField
              isLabelHidden
              label={t('connectors.form.secretValue', { name })}
              placeholder={t(
                keepsStored && value === null && name.trim() === storedKey
                  ? 'connectors.form.saved'
                  : 'connectors.form.secretValue.short',
              )}
              className="font-mono text-small"
              spellCheck={false}
              value={value ?? ''}
              onChange={({ target }) => change(id, { value: target.value })}
            />
          </div>
          <IconButton
            icon={X}
            label={t('connectors.form.removeSecret', { name })}
            onClick={() => onChange(fields.filter((field) => field.id !== id))}
          />
        </div>
      ))}
      <Button kind="quiet" icon={Plus} className="-ml-2.5" onClick={add}>
        {t('connectors.form.addSecret')}
      </Button>
    </fieldset>
  );
}
