import { useMutation, useQuery } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { type ArtifactItem, artifactRef } from '#shared/artifact-space/records.ts';
import { useState } from 'react';
import { useArtifactSpace } from '../page/space-context.ts';
import { useReloadLists } from '../page/use-artifact-list.ts';
import {
  describeFailures,
  runBatch,
  summarizeArtifactBatch,
  summarizeArtifactRemoval,
  summarizeSkippedDownloads,
} from './results.ts';

export interface ActionTarget {
  action: 'share' | 'remove' | 'download';
  items: ArtifactItem[];
  /** Lets the retries of one share be recognised as one attempt. */
  shareAttempt?: string;
  onShareAction?: (attempt: string) => void;
}

interface DialogProps {
  target: ActionTarget;
  onClose: () => void;
}

export function ArtifactActionDialog({ target, onClose }: DialogProps) {
  if (target.action === 'remove') return <RemovalDialog target={target} onClose={onClose} />;
  if (target.action !== 'share') return <DownloadDialog target={target} onClose={onClose} />;
  const [item] = target.items;
  return (
    item &&
    item.resourceType !== 'local_file' && (
      <ShareDialog item={item} target={target} onClose={onClose} />
    )
  );
}

function RemovalDialog({ target: { items }, onClose }: DialogProps) {
  const { procedures, track, isCurrent } = useArtifactSpace();
  const reload = useReloadLists();
  const removal = useMutation({
    mutationFn: () => runBatch(items, (item) => procedures.remove.mutate(artifactRef(item))),
    onSuccess(result) {
      if (!isCurrent()) return;
      track('ARTIFACT_SPACE_RESULT', { action: 'delete', ...summarizeArtifactBatch(result) });
      const pendingCount = result.succeeded.filter(({ status }) => status === 'pending').length;
      const { summary, reasons } = summarizeArtifactRemoval({
        ...result,
        pendingCount,
        completedCount: result.succeeded.length - pendingCount,
      });
      showOutcome(summary, reasons);
      void reload();
      onClose();
    },
  });
  const hasLocalFiles = items.some(({ resourceType }) => resourceType === 'local_file');
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={t('artifactSpace.removal.title', { count: items.length })}
      description={t(
        hasLocalFiles ? 'artifactSpace.removal.localWarning' : 'artifactSpace.removal.cloudWarning',
      )}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button kind="danger" isBusy={removal.isPending} onClick={() => removal.mutate()}>
            {t('artifactSpace.remove')}
          </Button>
        </>
      }
    >
      <Names items={items} />
    </Dialog>
  );
}

function DownloadDialog({ target: { items }, onClose }: DialogProps) {
  const { procedures, track, isCurrent } = useArtifactSpace();
  const wanted = items.filter(({ capabilities }) => capabilities.can_download);
  const skipped = items.filter((item) => !wanted.includes(item));
  const download = useMutation({
    async mutationFn() {
      const folder = await procedures.chooseDownloadFolder.mutate();
      if (folder === null) return;
      const result = await runBatch(wanted, (item) =>
        procedures.download.mutate({ ...artifactRef(item), name: item.name, folder }),
      );
      if (!isCurrent()) return;
      track('ARTIFACT_SPACE_RESULT', {
        action: 'download',
        ...summarizeArtifactBatch({ ...result, skipped }),
      });
      showOutcome(
        t('artifactSpace.downloaded', { count: result.succeeded.length }),
        describeFailures(result.failed),
      );
      onClose();
    },
  });
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={t('artifactSpace.download')}
      description={summarizeSkippedDownloads(skipped) || undefined}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button
            kind="primary"
            disabled={wanted.length === 0}
            isBusy={download.isPending}
            onClick={() => download.mutate()}
          >
            {t('artifactSpace.chooseFolder')}
          </Button>
        </>
      }
    >
      <Names items={wanted} />
    </Dialog>
  );
}

function ShareDialog({ item, target, onClose }: DialogProps & { item: ArtifactItem }) {
  const { procedures } = useArtifactSpace();
  const [attempt] = useState(() => target.shareAttempt ?? crypto.randomUUID());
  const details = useQuery(procedures.shareDetails.queryOptions(artifactRef(item)));
  const url = details.data?.share?.url;
  return (
    <Dialog isOpen onClose={onClose} title={t('artifactSpace.share')} description={item.name}>
      {details.isPending && <SkeletonLines label={t('design.loading')} />}
      {details.isError && (
        <ErrorState error={details.error} onRetry={() => void details.refetch()} />
      )}
      {details.isSuccess && !url && <p>{t('artifactSpace.noShareLink')}</p>}
      {url && (
        <div className="flex items-center gap-2">
          <p className="min-w-0 flex-1 wrap-anywhere">{url}</p>
          <span onClickCapture={() => target.onShareAction?.(attempt)}>
            <CopyButton text={() => url} />
          </span>
        </div>
      )}
    </Dialog>
  );
}

function Names({ items }: { items: ArtifactItem[] }) {
  return (
    <ul>
      {items.map(({ id, name }) => (
        <li key={id} className="truncate">
          {name}
        </li>
      ))}
    </ul>
  );
}

function showOutcome(summary: string, reasons: string): void {
  if (reasons)
    toast.error(summary, { description: <span className="whitespace-pre-line">{reasons}</span> });
  else toast.success(summary);
}
