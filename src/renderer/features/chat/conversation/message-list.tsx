import { ArrowDown } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { VirtualList, type VirtualListHandle } from '#renderer/platform/design/virtual-list.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { Row } from '../rows/row.ts';
import { RowView } from '../rows/row-view.tsx';
import { useConversation, useConversationState } from './use-conversation.ts';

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
  const conversation = useConversation();
  const phase = useConversationState((state) => state.phase);
  const error = useConversationState((state) => state.error);
  const rows = useConversationState((state) => state.rows);
  const list = useRef<VirtualListHandle>(null);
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
  }, [conversation, messageId, isOpen]);

  if (phase === 'failed') {
    return <ErrorState error={error} onRetry={() => void conversation.open()} />;
  }
  if (phase === 'opening') {
    return (
      <div className="mx-auto w-full max-w-[46rem] flex-1 p-6">
        <SkeletonLines label={t('design.loading')} count={4} />
      </div>
    );
  }
  return (
    <div className="relative min-h-0 flex-1">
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
        className="h-full [scrollbar-gutter:stable_both-edges]"
      >
        {(row) => <RowView row={row} />}
      </VirtualList>
      {!isAtEnd && (
        <div className="pointer-events-none absolute inset-x-0 bottom-3 flex justify-center">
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
