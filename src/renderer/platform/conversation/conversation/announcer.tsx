import { useState } from 'react';
import { t } from '#renderer/platform/locale/t.ts';
import { useConversationState } from './use-conversation.ts';

/** Announces the state of the turn to screen readers. */
export function Announcer() {
  const [openedAt] = useState(Date.now);
  const news = useConversationState(({ turn, interactions, rows }) => {
    if (interactions.length > 0) return 'chat.waitingForYou';
    if (turn) return 'chat.working';
    const last = rows.at(-1);
    const isNew = last?.kind === 'answer-end' && last.message.createdAt.getTime() > openedAt;
    return isNew ? 'chat.answered' : undefined;
  });
  return (
    <p role="status" className="sr-only">
      {news && t(news)}
    </p>
  );
}
