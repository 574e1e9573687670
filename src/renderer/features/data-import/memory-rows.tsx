import { t } from '#renderer/platform/locale/t.ts';
import { SettingsChoice } from '#renderer/platform/workbench/settings-row.tsx';
import type { ImportableMemory } from '#shared/data-import/import-page.ts';

export interface MemoryChoice {
  memory: ImportableMemory | undefined;
  action: 'none' | 'add' | 'replace';
}

interface MemoryRowsProps {
  memories: readonly ImportableMemory[];
  value: MemoryChoice;
  onChange: (value: MemoryChoice) => void;
}

/** Lets the user choose whether memory is added to theirs or replaces it. */
export function MemoryRows({ memories, value, onChange }: MemoryRowsProps) {
  const { memory, action } = value;
  const mayReplace = (memory?.target.existingFiles.length ?? 0) > 0;
  const actions = mayReplace ? (['add', 'replace', 'none'] as const) : (['add', 'none'] as const);
  return (
    <>
      {memories.length > 1 && (
        <SettingsChoice
          title={t('dataImport.memory.which')}
          value={memory?.id}
          options={memories.map(({ id, name }) => ({ value: id, label: name }))}
          onChange={(id) => onChange({ ...value, memory: memories.find((one) => one.id === id) })}
        />
      )}
      <SettingsChoice
        title={t('dataImport.memory.text')}
        value={action}
        options={actions.map((one) => ({ value: one, label: t(`dataImport.memory.${one}`) }))}
        onChange={(next) => onChange({ ...value, action: next })}
      />
    </>
  );
}
