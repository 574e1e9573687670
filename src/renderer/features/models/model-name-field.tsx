import { useId, useLayoutEffect, useRef } from 'react';
import { TextField } from '#renderer/platform/design/field.tsx';
import { t } from '#renderer/platform/locale/t.ts';

interface ModelNameFieldProps {
  value: string;
  error: string | undefined;
  /** The models that the server lists. It is absent until the server has been asked. */
  offered: readonly string[] | undefined;
  onFocus: () => void;
  onChange: (name: string) => void;
}

export function ModelNameField({ offered, onChange, ...field }: ModelNameFieldProps) {
  const listId = useId();
  const input = useRef<HTMLInputElement>(null);
  const typed = useRef(field.value);
  // The list can arrive when the user is about to type. What they type then replaces the name that was filled in.
  useLayoutEffect(() => {
    const isTyped = field.value === typed.current;
    if (!isTyped && input.current === document.activeElement) input.current?.select();
  }, [field.value]);
  return (
    <>
      <TextField
        {...field}
        ref={input}
        label={t('customModels.form.model')}
        list={listId}
        autoComplete="off"
        spellCheck={false}
        hint={describeOffer(offered?.length)}
        onChange={({ target }) => {
          typed.current = target.value;
          onChange(target.value);
        }}
      />
      <datalist id={listId}>
        {offered?.map((name) => (
          <option key={name}>{name}</option>
        ))}
      </datalist>
    </>
  );
}

function describeOffer(count: number | undefined): string {
  if (count === undefined) return t('customModels.form.model.hint');
  return count === 0
    ? t('customModels.form.model.unlisted')
    : t('customModels.form.model.offered', { count });
}
