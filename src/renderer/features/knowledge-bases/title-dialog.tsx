import { useState } from 'react';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useNotebookChange } from './use-notebook-change.ts';

interface TitleDialogProps {
  heading: string;
  action: string;
  title?: string;
  onSave: (title: string) => Promise<unknown>;
  onClose: () => void;
}

/** Asks for the name of a new or existing knowledge base. */
export function TitleDialog({ heading, action, title = '', onSave, onClose }: TitleDialogProps) {
  const [value, setValue] = useState(title);
  const [isMissing, setIsMissing] = useState(false);
  const save = useNotebookChange(async () => {
    await onSave(value.trim());
    onClose();
  });
  const submit = (): void => {
    setIsMissing(!value.trim());
    if (value.trim()) save.mutate();
  };
  return (
    <FormDialog
      title={heading}
      action={action}
      isBusy={save.isPending}
      error={save.isError ? failureText(save.error) : undefined}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        label={t('knowledgeBase.name')}
        value={value}
        maxLength={200}
        error={isMissing ? t('knowledgeBase.name.missing') : undefined}
        onChange={({ target }) => setValue(target.value)}
      />
    </FormDialog>
  );
}
