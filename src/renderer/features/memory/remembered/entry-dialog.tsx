import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextArea } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { importanceSchema, memoryTargetSchema } from '#shared/memory/memory-records.ts';
import { useRefreshEntries } from '../memory-changes.ts';
import { memoryFailures } from '../memory-failures.ts';
import type { Entry, EntryDraft } from './entry.ts';

interface EntryDialogProps {
  /** The entry to edit. Without one, the dialog adds a new one. */
  entry: Entry | undefined;
  onClose: () => void;
}

export function EntryDialog({ entry, onClose }: EntryDialogProps) {
  const [draft, setDraft] = useState(() => draftOf(entry));
  const [isIncomplete, setIsIncomplete] = useState(false);
  const save = useSaveEntry(entry, onClose);
  const isNew = !entry || save.isGone;
  const change = (patch: Partial<EntryDraft>): void => setDraft({ ...draft, ...patch });
  const submit = (): void => {
    const isEmpty = draft.text.trim() === '';
    setIsIncomplete(isEmpty);
    if (!isEmpty) save.mutate(draft);
  };
  return (
    <FormDialog
      title={t(entry ? 'memory.entry.edit' : 'memory.entry.new')}
      action={t('memory.save')}
      isBusy={save.isPending}
      error={save.failure}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextArea
        label={t('memory.entry.text')}
        rows={4}
        value={draft.text}
        error={isIncomplete ? t('memory.entry.missing') : undefined}
        onChange={({ target }) => change({ text: target.value })}
      />
      {isNew && (
        <Select
          label={t('memory.entry.target')}
          value={draft.target}
          options={memoryTargetSchema.options
            .toReversed()
            .map((value) => ({ value, label: t(`memory.${value}`) }))}
          onChange={(target) => change({ target })}
        />
      )}
      {(isNew || entry.kind === 'entry') && (
        <Select
          label={t('memory.entry.importance')}
          value={draft.importance}
          options={importanceSchema.options.map((value) => ({
            value,
            label: t(`memory.importance.${value}`),
          }))}
          onChange={(importance) => change({ importance })}
        />
      )}
    </FormDialog>
  );
}

function draftOf(entry: Entry | undefined): EntryDraft {
  if (!entry) return { target: 'user', text: '', importance: 'normal' };
  if (entry.kind === 'entry') return entry.stored;
  return { target: 'memory', text: entry.stored.text, importance: 'normal' };
}

/** Saves the draft over the entry. If that has changed meanwhile, the next attempt adds the text as a new entry. */
function useSaveEntry(entry: Entry | undefined, onSaved: () => void) {
  const { awareness } = useRpc();
  const [isGone, setIsGone] = useState(false);
  const save = useMutation({
    mutationFn: async ({ target, text, importance }: EntryDraft) => {
      if (!entry || isGone) {
        await awareness.addEntry.mutate({ target, text, importance });
      } else if (entry.kind === 'entry') {
        const { stored } = entry;
        const edit = { target: stored.target, text: stored.text, newText: text, importance };
        await awareness.updateEntry.mutate(edit);
      } else {
        const { date, chatId, text: before } = entry.stored;
        await awareness.updateDailyEntry.mutate({ date, chatId, text: before, newText: text });
      }
    },
    meta: { showsFailure: true },
    onError: (error) => {
      if (readFailureCode(error) === 'MEMORY_ENTRY_NOT_FOUND') setIsGone(true);
    },
    onSuccess: onSaved,
    onSettled: useRefreshEntries(),
  });
  const texts = { ...memoryFailures, MEMORY_ENTRY_NOT_FOUND: 'memory.failure.gone' } as const;
  return { ...save, isGone, failure: save.error ? failureText(save.error, texts) : undefined };
}
