import { useMutation } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { OutgoingSpaceMessage } from '#shared/spaces/watch.ts';
import { useSpaceContext } from './space-context.ts';

/** Says whether a message is on its way, and offers it again if it could not be delivered. */
export function DeliveryState({
  message: { commandId, status },
}: {
  message: OutgoingSpaceMessage;
}) {
  const { messages, retry } = useSpaceContext();
  const again = useMutation({ mutationFn: () => retry(commandId) });
  const discard = useMutation({ mutationFn: () => messages.discard(commandId) });
  if (status === 'sent') return null;
  if (status === 'sending') {
    return (
      <p className="flex h-7 animate-late items-center px-1.5 text-small text-muted">
        {t('spaceChat.sending')}
      </p>
    );
  }
  return (
    <div role="status" className="flex flex-wrap items-center justify-end gap-1 py-1">
      <Status tone="warning">{t(`spaceChat.undelivered.${status}`)}</Status>
      <Button size="small" kind="quiet" isBusy={again.isPending} onClick={() => again.mutate()}>
        {t(status === 'failed' ? 'common.retry' : 'spaceChat.undelivered.check')}
      </Button>
      {status === 'failed' && (
        <Button size="small" kind="quiet" onClick={() => discard.mutate()}>
          {t('spaceChat.undelivered.discard')}
        </Button>
      )}
    </div>
  );
}
