import { useMutation, useQuery } from '@tanstack/react-query';
import { RotateCw, Upload, X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { createDraftUpload, readFiles } from '#renderer/platform/composer/attach-files.ts';
import { useFileDrop } from '#renderer/platform/composer/use-file-drop.ts';
import { FileInput } from '#renderer/platform/design/file-input.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { usePageSession, useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { UploadJob } from '#shared/artifact-space/uploads.ts';
import { describeFailures } from '../actions/results.ts';
import { useArtifactSpace } from '../page/space-context.ts';
import {
  countSettledUploads,
  rememberUploadStart,
  reportUploadResults,
} from './upload-outcomes.ts';

/** Uploads the files that the user chooses or drops on the window. */
export function UploadButton() {
  const { procedures, isCurrent } = useArtifactSpace();
  const rpc = useRpc();
  const picker = useRef<HTMLInputElement>(null);
  const uploadOne = async (file: File, entry: string): Promise<void> => {
    // A file whose path the window cannot see is saved first, as for a message.
    const [saved] = await readFiles([file], createDraftUpload(rpc));
    if (saved?.path)
      rememberUploadStart((await procedures.uploadFile.mutate({ path: saved.path })).id, { entry });
  };
  const upload = async (files: readonly File[], entry: string): Promise<void> => {
    for (const file of files) {
      await uploadOne(file, entry).catch(
        (error: unknown) => isCurrent() && toast.error(describeFailures([{ item: file, error }])),
      );
    }
  };
  const isDropTarget = useFileDrop((files) => void upload(files, 'drop'));
  return (
    <>
      <FileInput ref={picker} multiple onChoose={(files) => void upload(files, 'button')} />
      <Button
        kind={isDropTarget ? 'primary' : 'secondary'}
        icon={Upload}
        onClick={() => picker.current?.click()}
      >
        {t(isDropTarget ? 'artifactSpace.upload.drop' : 'artifactSpace.upload')}
      </Button>
    </>
  );
}

/** Lists the uploads that are running or have failed, and announces their outcomes. */
export function UploadList() {
  const { procedures, track } = useArtifactSpace();
  const scopeKey = usePageSession().scope.activationId;
  const { data: jobs } = useQuery({
    ...procedures.listUploads.queryOptions(),
    refetchOnMount: 'always',
  });
  useEffect(() => {
    if (!jobs) return;
    reportUploadResults(jobs, track);
    const { completed, failed } = countSettledUploads(scopeKey, jobs);
    if (completed > 0) toast.success(t('artifactSpace.upload.completed', { count: completed }));
    if (failed > 0) toast.error(t('artifactSpace.upload.failed', { count: failed }));
  }, [jobs, scopeKey, track]);
  const shown = jobs?.filter(({ status }) => status === 'uploading' || status === 'failed') ?? [];
  if (shown.length === 0) return null;
  return (
    <ul
      aria-label={t('artifactSpace.upload.list')}
      className="mb-3 max-h-40 shrink-0 overflow-y-auto rounded-card bg-sunken px-3 py-1"
    >
      {shown.map((job) => (
        <UploadRow key={job.id} job={job} />
      ))}
    </ul>
  );
}

function UploadRow({
  job: { id, name, status, loaded, total, errorReason = 'unknown' },
}: {
  job: UploadJob;
}) {
  const { procedures } = useArtifactSpace();
  const retry = useMutation(procedures.retryUpload.mutationOptions());
  const cancel = useMutation(procedures.cancelUpload.mutationOptions());
  const dismiss = useMutation(procedures.dismissUpload.mutationOptions());
  return (
    <li className="flex min-h-9 items-center gap-3">
      <span className="min-w-16 flex-1 truncate">{name}</span>
      {status === 'uploading' ? (
        <>
          <progress
            aria-label={name}
            value={loaded}
            max={total || 1}
            className="w-32 accent-accent"
          />
          <IconButton
            icon={X}
            label={t('artifactSpace.upload.cancel')}
            onClick={() => cancel.mutate({ id })}
          />
        </>
      ) : (
        <>
          <span className="text-small text-danger">
            {t(`artifactSpace.upload.error.${errorReason}`)}
          </span>
          <IconButton
            icon={RotateCw}
            label={t('common.retry')}
            onClick={() => retry.mutate({ id })}
          />
          <IconButton icon={X} label={t('common.close')} onClick={() => dismiss.mutate({ id })} />
        </>
      )}
    </li>
  );
}
