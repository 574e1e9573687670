import { useMutation, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import * as z from 'zod';
import { Button } from '#renderer/platform/design/button.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextArea } from '#renderer/platform/design/field.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { useKeptText } from '#renderer/platform/storage/use-kept-text.ts';
import { memoryFailures } from '../memory-failures.ts';

const draftSchema = z.object({
  text: z.string(),
  /** The revision of the file that the user has edited. */
  revision: z.string(),
});

interface TextEditorProps {
  /** The file's name. */
  name: string;
  /** The key of the label. Its explanation has the same key with ".text" appended. */
  textKey: 'memory.agents' | 'memory.soul';
  /** False while the memory is off, and the agent does not get the file. */
  isInUse: boolean;
}

/** Edits one file of the agent. If it changes elsewhere meanwhile, the user chooses between both versions. */
export function TextEditor({ name, textKey, isInUse }: TextEditorProps) {
  const { rpc } = usePageSession();
  const file = rpc.awareness.readFile;
  const latest = useSuspenseQuery(file.queryOptions({ name })).data;
  const [draft, setDraft] = useKeptText({ name: `memory:${name}`, schema: draftSchema });
  const queryClient = useQueryClient();
  const save = useMutation({
    ...rpc.awareness.saveFile.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: (saved, { content }) => {
      queryClient.setQueryData(file.queryKey({ name }), saved);
      // Keep what the user has typed while it was being saved.
      setDraft(
        draft && draft.text !== content ? { ...draft, revision: saved.revision } : undefined,
      );
      toast.success(t(isInUse ? 'memory.saved' : 'memory.saved.off'));
    },
    onError: () => queryClient.invalidateQueries(file.queryFilter()),
  });
  const hasConflict = draft !== undefined && draft.revision !== latest.revision;
  const text = draft?.text ?? latest.content;
  const edit = (next: string): void => {
    const { revision } = draft ?? latest;
    const isUnchanged = next === latest.content && revision === latest.revision;
    setDraft(isUnchanged ? undefined : { text: next, revision });
  };
  const submit = (): void => save.mutate({ name, content: text, revision: latest.revision });
  const isExplained = readFailureCode(save.error) === 'MEMORY_FILE_CHANGED';
  return (
    <section className="flex flex-col gap-2">
      <TextArea
        label={t(textKey)}
        hint={t(`${textKey}.text`)}
        error={save.error && !isExplained ? failureText(save.error, memoryFailures) : undefined}
        rows={6}
        value={text}
        onChange={({ target }) => edit(target.value)}
      />
      {hasConflict && (
        <>
          <Notice tone="warning">{t('memory.conflict')}</Notice>
          <TextArea
            readOnly
            label={t('memory.conflict.other')}
            value={latest.content || t('memory.conflict.empty')}
          />
          <div className="flex flex-wrap gap-2">
            <Button onClick={() => setDraft(undefined)}>{t('memory.conflict.useOther')}</Button>
            <Button isBusy={save.isPending} onClick={submit}>
              {t('memory.conflict.useMine')}
            </Button>
          </div>
        </>
      )}
      {draft && !hasConflict && (
        <div className="flex gap-2">
          <Button kind="primary" isBusy={save.isPending} onClick={submit}>
            {t('memory.save')}
          </Button>
          <Button kind="quiet" onClick={() => setDraft(undefined)}>
            {t('memory.discard')}
          </Button>
        </div>
      )}
    </section>
  );
}
