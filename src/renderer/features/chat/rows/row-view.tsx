import { memo, type ReactNode } from 'react';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { formatDay } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import type { MessagePart } from '#shared/messages/parts.ts';
import { StepList } from '../steps/step-list.tsx';
import { AnswerEnd } from './answer-end.tsx';
import { FailureCard } from './failure-card.tsx';
import { ProductCards } from './product-cards.tsx';
import { OmittedMessage } from './omitted-message.tsx';
import { Question } from './question.tsx';
import type { PartsRow, Row } from './row.ts';
import { TodoList } from './todo-list.tsx';
import { Working } from './working.tsx';

/** One piece of a conversation, in the column in which it is read. If it fails, the others are still there. */
export const RowView = memo(function RowView({ row }: { row: Row }) {
  return (
    // With the room for the scrollbar, as wide as the composer below.
    <div className="mx-auto w-[min(46rem,100%-1.75rem)] max-sm:w-[calc(100%-1rem)]">
      <ErrorBoundary
        subject={row}
        fallback={() => <p className="py-2 text-muted">{t('chat.rowFailed')}</p>}
      >
        {drawRow(row)}
      </ErrorBoundary>
    </div>
  );
});

function drawRow(row: Row): ReactNode {
  if ('parts' in row) return drawParts(row);
  switch (row.kind) {
    case 'text':
      return (
        // Items of one list stand closer than paragraphs.
        <div className={row.continuesList ? '-mt-2 py-1.5' : 'py-1.5'}>
          <Markdown text={row.text} isGrowing={row.isGrowing} />
        </div>
      );
    case 'day':
      return <Divider>{formatDay(row.message.createdAt)}</Divider>;
    case 'question':
      return <Question message={row.message} />;
    case 'omitted':
      return <OmittedMessage message={row.message} />;
    case 'answer-end':
      return <AnswerEnd message={row.message} />;
    case 'working':
      return <Working />;
  }
}

function drawParts({ kind, parts }: PartsRow): ReactNode {
  switch (kind) {
    case 'steps':
      return <StepList parts={parts} />;
    case 'todos':
      return <TodoList parts={parts} />;
    case 'compaction':
      return <Compaction part={parts[0]!} />;
    case 'failure':
      return <FailureCard part={parts[0]!} />;
    case 'products':
      return <ProductCards sources={parts} />;
  }
}

function Compaction({ part }: { part: MessagePart }) {
  const isRunning = 'state' in part && part.state === 'call';
  return <Divider>{t(isRunning ? 'chat.compacting' : 'chat.compacted')}</Divider>;
}

function Divider({ children }: { children: ReactNode }) {
  return (
    <div className="flex items-center gap-4 py-4 text-small text-muted">
      <span className="h-px flex-1 bg-line" />
      {children}
      <span className="h-px flex-1 bg-line" />
    </div>
  );
}
