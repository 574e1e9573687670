import type { KeyboardEvent } from 'react';
import { t } from '#renderer/platform/locale/t.ts';

interface ObjectionFieldProps {
  value: string;
  onChange: (value: string) => void;
  onSubmit: () => void;
}

/** Refuses and tells the agent why, so that it can do better. */
export function ObjectionField({ value, onChange, onSubmit }: ObjectionFieldProps) {
  const handleKey = (event: KeyboardEvent): void => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape' && value !== '') {
      // What was written is taken back first.
      event.preventDefault();
      onChange('');
    }
    if (event.key !== 'Enter' || event.ctrlKey || event.metaKey || value.trim() === '') return;
    event.preventDefault();
    onSubmit();
  };
  return (
    <input
      aria-label={t('interaction.objection')}
      placeholder={t('interaction.objection')}
      value={value}
      onChange={({ target }) => onChange(target.value)}
      onKeyDown={handleKey}
      className="h-8 min-w-40 flex-1 rounded-control border border-line bg-transparent px-2.5 transition-colors hover:border-line-strong focus:border-accent focus:outline-none"
    />
  );
}
