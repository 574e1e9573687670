import { useMutation } from '@tanstack/react-query';
import { CirclePause } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { TurnInputQueueSnapshot } from '#shared/chat-session/turn-queue.ts';
import { useConversationContext, useConversationState } from '../conversation/use-conversation.ts';
import { QueuedMessage } from './queued-message.tsx';

/** Lists the queued messages. */
export function QueueList() {
  const queue = useConversationState((state) => state.queue);
  const waiting = (queue?.items ?? []).filter(
    ({ state, hiddenFromUserQueue }) => state !== 'starting' && !hiddenFromUserQueue,
  );
  const movable = waiting.filter(({ state }) => state !== 'steering');
  if (!queue || waiting.length === 0) return null;
  return (
    <section
      aria-label={t('queue.title')}
      className="mx-3 rounded-t-card border border-b-0 border-line bg-sunken px-1.5 pt-1.5 pb-1"
    >
      {queue.paused ? (
        <Pause queue={queue} />
      ) : (
        <h2 className="px-2 py-0.5 text-small text-muted">{t('queue.title')}</h2>
      )}
      <ol>
        {waiting.map((item) => (
          <QueuedMessage key={item.id} item={item} before={movable[movable.indexOf(item) - 1]} />
        ))}
      </ol>
    </section>
  );
}

function Pause({ queue }: { queue: TurnInputQueueSnapshot }) {
  const { pauseReason } = queue;
  const startError = useConversationState((state) => state.startError);
  const { source } = useConversationContext();
  const resume = useMutation({ mutationFn: async () => source.queue?.resume() });
  const reason =
    pauseReason === 'start_failed' ? (startError ?? t('queue.startFailed')) : undefined;
  return (
    <div className="flex items-center gap-2 py-0.5 pr-1 pl-2 text-muted">
      <CirclePause size={16} aria-hidden />
      <span className="flex-1">{reason ?? t('queue.paused')}</span>
      <Button size="small" isBusy={resume.isPending} onClick={() => resume.mutate()}>
        {t('queue.resume')}
      </Button>
    </div>
  );
}
