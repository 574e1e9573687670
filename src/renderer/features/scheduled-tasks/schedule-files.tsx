import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Paperclip, X } from 'lucide-react';
import { showCloudError } from '#renderer/platform/cloud-tasks/cloud-errors.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { delay } from '#shared/async/abort.ts';
import type { CloudAttachment } from '#shared/cloud-tasks/attachments.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';

const pollMs = 250;

/** Where the files of a new schedule are kept until it is saved. */
export interface ScheduleDraft {
  scope: CloudScope;
  draftId: string;
}

function placeOf({ scope, draftId }: ScheduleDraft) {
  return { scope, context: { kind: 'create' as const, draftId } };
}

/** Lets the user choose files that each run gets a copy of. */
export function ScheduleFiles({ draft }: { draft: ScheduleDraft }) {
  const { selectAttachments, removeAttachment, listAttachments } = useRpc().cloudTasks;
  const queryClient = useQueryClient();
  const change = {
    meta: { showsFailure: true },
    onError: showCloudError,
    onSettled: () => queryClient.invalidateQueries(listAttachments.queryFilter()),
  };
  const files = useQuery({
    ...listAttachments.queryOptions(placeOf(draft)),
    refetchInterval: ({ state }) => (state.data?.some(isUploading) ? pollMs : false),
  }).data;
  const add = useMutation({
    ...change,
    mutationFn: () => selectAttachments.mutate(placeOf(draft)),
  });
  const remove = useMutation({
    ...change,
    mutationFn: (id: string) => removeAttachment.mutate({ scope: draft.scope, id }),
  });
  return (
    <div className="flex flex-col items-start gap-1.5">
      {files && files.length > 0 && (
        <ul aria-label={t('cron.form.files')} className="w-full">
          {files.map(({ id, name, status }) => (
            <li key={id} className="flex items-center justify-between gap-2">
              <span className="min-w-0 truncate">{name}</span>
              {status === 'failed' && (
                <span className="ml-auto text-small text-danger">
                  {t('cron.form.files.failed')}
                </span>
              )}
              <IconButton
                icon={X}
                label={t('cron.form.files.remove', { name })}
                onClick={() => remove.mutate(id)}
              />
            </li>
          ))}
        </ul>
      )}
      <Button size="small" icon={Paperclip} isBusy={add.isPending} onClick={() => add.mutate()}>
        {t('cron.form.files.add')}
      </Button>
    </div>
  );
}

/** Returns the ids of the files once they are uploaded. Throws `ARTIFACT_UPLOAD_FAILED` if one cannot be. */
export async function waitForFiles(
  { listAttachments }: RpcApi['cloudTasks'],
  draft: ScheduleDraft,
): Promise<string[]> {
  for (;;) {
    const files = await listAttachments.query(placeOf(draft));
    if (files.every(({ status }) => status === 'ready')) return files.map(({ id }) => id);
    if (!files.some(isUploading)) throw new Error('ARTIFACT_UPLOAD_FAILED');
    await delay(pollMs);
  }
}

function isUploading({ status }: CloudAttachment): boolean {
  return status === 'selected';
}
