import { keepPreviousData, useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { DebugEvent } from '#shared/chat-session/agent-loop-debug.ts';

const pageSize = 200;

/** Shows the events of a recording, so that the user can see what an export would contain. */
export function RecordingDialog(props: { storageId: string; title: string; onClose: () => void }) {
  const { storageId, title, onClose } = props;
  const { agentLoopDebug } = useRpc();
  const [limit, setLimit] = useState(pageSize);
  const run = useQuery({
    ...agentLoopDebug.getRun.queryOptions({ storageId, limit }),
    placeholderData: keepPreviousData,
    refetchOnMount: 'always',
  });
  const openFolder = useMutation(agentLoopDebug.openRunFolder.mutationOptions());
  const { events = [], hasMore = false } = run.data ?? {};
  const footer = (
    <>
      {hasMore && events.length === limit && (
        <Button onClick={() => setLimit(limit + pageSize)}>{t('recordings.earlier')}</Button>
      )}
      <Button onClick={() => openFolder.mutate({ storageId })}>{t('recordings.openFolder')}</Button>
    </>
  );
  return (
    <Dialog isOpen onClose={onClose} title={title} width="wide" footer={footer}>
      {run.isPending && <SkeletonLines label={t('recordings.loading')} />}
      {run.isError && <ErrorState error={run.error} onRetry={() => void run.refetch()} />}
      {events.length > 0 && (
        <pre
          role="group"
          tabIndex={0}
          aria-label={t('recordings.events', { count: events.length })}
          className="selectable max-h-96 overflow-auto rounded-control bg-sunken px-3 py-2 font-mono text-small"
        >
          {events.map(toLine).join('\n')}
        </pre>
      )}
    </Dialog>
  );
}

function toLine({ at, source, name, data }: DebugEvent): string {
  const time = at.slice(at.indexOf('T') + 1);
  return `${time}  ${source.padEnd(10)}  ${name}  ${data ? JSON.stringify(data) : ''}`;
}
