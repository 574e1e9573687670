import { useId } from 'react';
import { TextField } from '#renderer/platform/design/field.tsx';
import { t } from '#renderer/platform/locale/t.ts';

interface ModelNameFieldProps {
  value: string;
  error: string | undefined;
  /** The models that the server lists, if it has a list. */
  offered: readonly string[];
  onFocus: () => void;
  onChange: (name: string) => void;
}

export function ModelNameField({ offered, onChange, ...field }: ModelNameFieldProps) {
  const listId = useId();
  return (
    <>
      <TextField
        {...field}
        label={t('customModels.form.model')}
        list={listId}
        autoComplete="off"
        spellCheck={false}
        hint={
          offered.length > 0
            ? t('customModels.form.model.offered', { count: offered.length })
            : t('customModels.form.model.hint')
        }
        onChange={({ target }) => onChange(target.value)}
      />
      <datalist id={listId}>
        {offered.map((name) => (
          <option key={name}>{name}</option>
        ))}
      </datalist>
    </>
  );
}
