import { useEffect, useState } from 'react';
import { formatDuration } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { StreamRetry } from '#shared/chat-session/window-events.ts';
import { useConversationState } from '../conversation/use-conversation.ts';

/** After this time without an answer, a model on the user's own computer is probably still reading. */
const readingMs = 20_000;

/** Shows that the turn is running, and for how long. It is as tall as the row that replaces it. */
export function Working({ isFirst }: { isFirst: boolean }) {
  const turn = useConversationState(({ turn }) => turn);
  const elapsed = useElapsed(turn?.startedAt ?? 0);
  if (!turn) return <div className="h-9" />;
  const { retry } = turn;
  const status = isFirst && elapsed >= readingMs ? 'chat.modelReads' : 'chat.working';
  return (
    <div className="flex h-9 items-center gap-2 text-muted">
      <span className="flex size-4 items-center justify-center" aria-hidden>
        <span className="size-2 animate-pulse rounded-full bg-accent" />
      </span>
      {retry ? describeRetry(retry) : t(status)}
      <span className="tabular-nums">{elapsed >= 3000 && formatDuration(elapsed)}</span>
    </div>
  );
}

function describeRetry({ errorCategory, nextAttempt, maxAttempts }: StreamRetry): string {
  const key = errorCategory === 'network' ? 'chat.reconnecting' : 'chat.retrying';
  return t(key, { attempt: nextAttempt, count: maxAttempts });
}

function useElapsed(startedAt: number): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return now - startedAt;
}
