import { memo, type ReactNode } from 'react';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { formatDay } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';
import { FormViews } from '../forms/form-views.tsx';
import { McpAppViews } from '../mcp-apps/mcp-app-views.tsx';
import { StepList } from '../steps/step-list.tsx';
import { WidgetCard } from '../widgets/widget-card.tsx';
import { AnswerEnd } from './answer-end.tsx';
import { CommandNotice } from './command-notice.tsx';
import { FailureCard } from './failure-card.tsx';
import { ProductCards } from './product-cards.tsx';
import { OmittedMessage } from './omitted-message.tsx';
import { Question as OwnQuestion } from './question.tsx';
import { Refusal } from './refusal.tsx';
import type { PartsRow, Row } from './row.ts';
import { TodoList } from './todo-list.tsx';
import { labelSecrets } from './use-secret-display.ts';
import { Working } from './working.tsx';

/** Renders one row. An error in it does not affect the other rows. */
export const RowView = memo(function RowView({ row }: { row: Row }) {
  return (
    // Together with the scrollbar gutters, this matches the width of the composer.
    <div
      data-row={row.key}
      className="mx-auto w-[min(46rem,100%-1.75rem)] max-sm:w-[calc(100%-1rem)]"
    >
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
        // The items of a list that was split across rows keep their tighter spacing.
        <div data-answer={row.messageId} className={row.continuesList ? '-mt-2 py-1.5' : 'py-1.5'}>
          <Markdown text={labelSecrets(row.text)} isGrowing={row.isGrowing} keepsLines />
        </div>
      );
    case 'day':
      return <Divider>{formatDay(row.message.createdAt)}</Divider>;
    case 'question':
      return <Question message={row.message} />;
    case 'sender':
      return <Sender message={row.message} />;
    case 'command-notice':
      return <CommandNotice message={row.message} />;
    case 'omitted':
      return <OmittedMessage message={row.message} />;
    case 'answer-end':
      return <AnswerEnd message={row.message} />;
    case 'working':
      return <Working isFirst={row.isFirst} />;
  }
}

function Question({ message }: { message: ShownMessage }) {
  const { pieces } = useConversationContext();
  return pieces ? <pieces.Question message={message} /> : <OwnQuestion message={message} />;
}

/** Names who has written the answer below. */
function Sender({ message }: { message: ShownMessage }) {
  return (
    <p className="pt-4 text-small font-medium text-muted">{String(message.metadata.senderName)}</p>
  );
}

function drawParts({ kind, parts, message }: PartsRow): ReactNode {
  switch (kind) {
    case 'steps':
      return (
        <>
          <StepList parts={parts} />
          <McpAppViews parts={parts} />
          <FormViews parts={parts} />
        </>
      );
    case 'refusal':
      return <Refusal part={parts[0]!} />;
    case 'todos':
      return <TodoList parts={parts} />;
    case 'compaction':
      return <Compaction part={parts[0]!} />;
    case 'failure':
      return <FailureCard part={parts[0]!} />;
    case 'widget':
      return <WidgetCard part={parts[0]!} />;
    case 'products':
      return <ProductCards sources={parts} message={message!} />;
  }
}

function Compaction({ part }: { part: MessagePart }) {
  if (part.type !== 'system-Compact') return null;
  if (part.state === 'output-error') {
    return (
      <Divider>
        <span className="text-danger">{t('chat.compactionFailed')}</span>
      </Divider>
    );
  }
  if (part.compaction?.status === 'cancelled')
    return <Divider>{t('chat.compactionCancelled')}</Divider>;
  return <Divider>{t(part.state === 'call' ? 'chat.compacting' : 'chat.compacted')}</Divider>;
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
