import { useState } from 'react';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { NotebookCard } from '#shared/knowledge-bases/records.ts';
import { useKnowledgeBase } from '../knowledge-base-context.tsx';
import { useNotebookChange } from '../use-notebook-change.ts';

interface SourceDialogProps {
  notebookId: string;
  onClose: () => void;
}

export function LinkDialog({ notebookId, onClose }: SourceDialogProps) {
  const { client } = useKnowledgeBase();
  const [typed, setTyped] = useState('');
  const [isInvalid, setIsInvalid] = useState(false);
  const addition = useNotebookChange((url: string) => client.addLink(notebookId, url));
  const submit = (): void => {
    const url = readWebAddress(typed);
    setIsInvalid(!url);
    if (url) addition.mutate(url, { onSuccess: onClose });
  };
  return (
    <FormDialog
      title={t('knowledgeBase.addLink.title')}
      description={t('knowledgeBase.addLink.text')}
      action={t('knowledgeBase.add')}
      isBusy={addition.isPending}
      error={addition.isError ? failureText(addition.error) : undefined}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        label={t('knowledgeBase.addLink.label')}
        type="url"
        value={typed}
        error={isInvalid ? t('knowledgeBase.addLink.invalid') : undefined}
        onChange={({ target }) => setTyped(target.value)}
      />
    </FormDialog>
  );
}

/** Completes an address that was typed without "https://". Returns undefined if it is not one of a web page. */
function readWebAddress(typed: string): string | undefined {
  const text = typed.trim();
  const url = text.includes('://') ? text : `https://${text}`;
  return URL.canParse(url) && /^https?:$/.test(new URL(url).protocol) ? url : undefined;
}

interface NoteDialogProps extends SourceDialogProps {
  /** The note to edit. Without one, the dialog adds a new one. */
  note?: NotebookCard;
}

export function NoteDialog({ notebookId, note, onClose }: NoteDialogProps) {
  const { client } = useKnowledgeBase();
  const [title, setTitle] = useState(note?.title ?? '');
  const [text, setText] = useState(note?.text ?? '');
  const [isIncomplete, setIsIncomplete] = useState(false);
  const save = useNotebookChange(() =>
    note
      ? client.changeCard(notebookId, note.id, { title, text })
      : client.addCard(notebookId, { title, text }),
  );
  const submit = (): void => {
    const isComplete = Boolean(title.trim() && text.trim());
    setIsIncomplete(!isComplete);
    if (isComplete) save.mutate(undefined, { onSuccess: onClose });
  };
  const failure = save.isError ? failureText(save.error) : undefined;
  return (
    <FormDialog
      title={t(note ? 'knowledgeBase.editNote.title' : 'knowledgeBase.addNote.title')}
      action={t('knowledgeBase.save')}
      isBusy={save.isPending}
      error={isIncomplete ? t('knowledgeBase.addNote.missing') : failure}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        label={t('knowledgeBase.name')}
        value={title}
        maxLength={200}
        onChange={({ target }) => setTitle(target.value)}
      />
      <TextArea
        label={t('knowledgeBase.addNote.label')}
        rows={6}
        value={text}
        maxLength={100_000}
        onChange={({ target }) => setText(target.value)}
      />
    </FormDialog>
  );
}
