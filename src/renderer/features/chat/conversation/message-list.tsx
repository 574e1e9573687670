import { ArrowDown } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { VirtualList } from '#renderer/platform/design/virtual-list.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { Row } from '../rows/row.ts';
import { RowView } from '../rows/row-view.tsx';
import { useConversationPlace, useConversationState } from './use-conversation.ts';

/** Older messages are asked for this many rows before the first one. */
const rowsAhead = 30;

const usualHeights: Record<Row['kind'], number> = {
  day: 48,
  question: 110,
  omitted: 44,
  'answer-end': 36,
  working: 36,
  text: 220,
  steps: 64,
  todos: 180,
  compaction: 48,
  failure: 90,
  products: 72,
};

/** Opens at the message, or at the end. */
export function MessageList({ messageId }: { messageId: string | undefined }) {
  const { conversation, messages: list } = useConversationPlace();
  const phase = useConversationState((state) => state.phase);
  const error = useConversationState((state) => state.error);
  const allRows = useConversationState((state) => state.rows);
  const isAsking = useConversationState((state) => state.interactions.length > 0);
  // What the agent asks stands right below; nothing else needs to say that it works.
  const rows = useMemo(
    () => (isAsking ? allRows.filter(({ kind }) => kind !== 'working') : allRows),
    [allRows, isAsking],
  );
  const [isAtEnd, setIsAtEnd] = useState(true);

  const isOpen = phase === 'open';
  useEffect(() => {
    if (!messageId || !isOpen) return;
    const goThere = async (): Promise<void> => {
      await conversation.reveal(messageId);
      const { rows: all } = conversation.getState();
      const index = all.findIndex(({ key }) => key.startsWith(messageId) && !key.endsWith(':day'));
      if (index !== -1) list.current?.scrollToIndex(index);
    };
    goThere().catch(showErrorToast);
  }, [conversation, list, messageId, isOpen]);

  if (phase === 'failed') {
    return (
      <div className="flex flex-1">
        <ErrorState error={error} onRetry={() => void conversation.open()} />
      </div>
    );
  }
  if (phase === 'opening') {
    return (
      <div className="mx-auto w-full max-w-[46rem] flex-1 p-6">
        <SkeletonLines label={t('design.loading')} count={4} />
      </div>
    );
  }
  return (
    // No higher than its messages, so that what the agent asks stands right below them.
    <div
      className={classNames(
        'relative flex min-h-0 shrink-[9999] flex-col',
        // What goes on above or below fades, beside the scrollbar.
        'before:pointer-events-none before:absolute before:inset-x-3 before:top-0 before:z-10 before:h-4 before:bg-linear-to-b before:from-canvas',
        !isAtEnd &&
          'after:pointer-events-none after:absolute after:inset-x-3 after:bottom-0 after:h-6 after:bg-linear-to-t after:from-canvas',
      )}
    >
      <VirtualList
        ref={list}
        label={t('chat.messages')}
        items={rows}
        keyOf={(row) => row.key}
        estimateHeight={(row) => usualHeights[row.kind]}
        isAnchoredToEnd
        onScrolled={(sight) => {
          setIsAtEnd(sight.isAtEnd);
          if (sight.firstIndex < rowsAhead) conversation.loadOlder().catch(showErrorToast);
        }}
        // The same room at both sides, so that it stands exactly above the composer.
        className="[scrollbar-gutter:stable_both-edges]"
      >
        {(row) => <RowView row={row} />}
      </VirtualList>
      {!isAtEnd && (
        <div className="pointer-events-none absolute inset-x-0 bottom-3 z-10 flex justify-center">
          <IconButton
            icon={ArrowDown}
            label={t('chat.jumpToLatest')}
            tooltipSide="top"
            className="pointer-events-auto animate-rise rounded-full bg-raised shadow-floating"
            onClick={() => list.current?.scrollToEnd()}
          />
        </div>
      )}
    </div>
  );
}
