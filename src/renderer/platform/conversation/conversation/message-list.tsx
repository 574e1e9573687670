import { ArrowDown } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { VirtualList } from '#renderer/platform/design/virtual-list.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { Row } from '../rows/row.ts';
import { RowView } from '../rows/row-view.tsx';
import { useConversationContext, useConversationState } from './use-conversation.ts';
import { type SearchTarget, useSearchMatch } from './use-search-match.ts';

/** Older messages load once the viewport is within this many rows of the top. */
const rowsAhead = 30;

const estimatedHeights: Record<Row['kind'], number> = {
  day: 48,
  question: 110,
  sender: 36,
  'command-notice': 44,
  omitted: 44,
  'answer-end': 36,
  working: 36,
  text: 220,
  steps: 64,
  refusal: 64,
  todos: 180,
  compaction: 48,
  failure: 90,
  products: 72,
  widget: 220,
};

/** Shows the messages, scrolled to the search result or else to the end. */
export function MessageList(target: SearchTarget) {
  const { conversation, messages: list } = useConversationContext();
  const phase = useConversationState((state) => state.phase);
  const error = useConversationState((state) => state.error);
  const allRows = useConversationState((state) => state.rows);
  const isAsking = useConversationState((state) => state.interactions.length > 0);
  // The "Working" row is hidden while a card below the list waits for the user.
  const rows = useMemo(
    () => (isAsking ? allRows.filter(({ kind }) => kind !== 'working') : allRows),
    [allRows, isAsking],
  );
  const [isAtEnd, setIsAtEnd] = useState(true);
  const container = useRef<HTMLDivElement>(null);
  useSearchMatch(container, target);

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
    // The list is no taller than its messages, so that a card follows them directly.
    <div
      ref={container}
      className={classNames(
        'relative flex min-h-0 shrink-[9999] flex-col',
        // These gradients fade out clipped content without covering the scrollbar.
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
        estimateHeight={(row) => estimatedHeights[row.kind]}
        isAnchoredToEnd
        onScrolled={(sight) => {
          setIsAtEnd(sight.isAtEnd);
          if (sight.firstIndex < rowsAhead) conversation.loadOlder().catch(showErrorToast);
        }}
        // Equal gutters keep the messages aligned with the composer.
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
