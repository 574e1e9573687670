import { Circle, CircleCheck, CircleDot } from 'lucide-react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { isRecord } from '#shared/json.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { ConversationState } from '../conversation/conversation.ts';
import { useConversationState } from '../conversation/use-conversation.ts';

interface Todo {
  content: string;
  status: keyof typeof icons;
}

/** A model can send thousands, which would stop the window. */
const maxShown = 200;

const icons = { open: Circle, now: CircleDot, done: CircleCheck };

/** Shows the agent's plan inside of an answer. The plan of the running turn stands above the composer instead. */
export function TodoList({ parts }: { parts: readonly MessagePart[] }) {
  const todos = readTodos(parts[0]);
  const isPinned = useConversationState((state) => findRunningPlan(state) === parts[0]);
  if (isPinned || todos.length === 0) return null;
  return (
    <div className="my-2 rounded-card border border-line px-4 py-3">
      <h2 className="mb-2 flex justify-between text-small text-muted">
        {t('chat.plan')}
        <span className="tabular-nums">{formatProgress(todos)}</span>
      </h2>
      <TodoItems todos={todos} />
    </div>
  );
}

/** Returns the plan of the running turn. */
export function findRunningPlan({ turn, rows }: ConversationState): MessagePart | undefined {
  if (!turn) return undefined;
  // The end of an earlier turn ends the search. An answer that a steering message closed has no status.
  const row = rows.findLast(
    (each) =>
      each.kind === 'todos' ||
      (each.kind === 'answer-end' && each.message.metadata.taskStatus !== undefined),
  );
  return row?.kind === 'todos' ? row.parts[0] : undefined;
}

export function TodoItems({ todos }: { todos: readonly Todo[] }) {
  return (
    <ol className="selectable flex flex-col gap-1.5">
      {todos.slice(0, maxShown).map(({ content, status }, index) => {
        const Icon = icons[status];
        return (
          <li key={index} className="flex gap-2.5">
            <Icon
              size={16}
              role="img"
              aria-label={t(`chat.todo.${status}`)}
              className={classNames('mt-0.5', status === 'now' ? 'text-accent' : 'text-faint')}
            />
            <span
              className={classNames(
                status === 'done' && 'text-muted line-through decoration-line-strong',
                status === 'now' && 'font-medium',
              )}
            >
              {content}
            </span>
          </li>
        );
      })}
      {todos.length > maxShown && (
        <li className="text-muted tabular-nums">{`+ ${todos.length - maxShown}`}</li>
      )}
    </ol>
  );
}

export function formatProgress(todos: readonly Todo[]): string {
  return `${todos.filter(({ status }) => status === 'done').length} / ${todos.length}`;
}

export function readTodos(part: MessagePart | undefined): Todo[] {
  const input = part && 'input' in part && isRecord(part.input) ? part.input : {};
  const todos = Array.isArray(input.todos) ? (input.todos as unknown[]) : [];
  return todos.filter(isRecord).map(({ content, status }) => ({
    content: String(content),
    status: status === 'completed' ? 'done' : status === 'in_progress' ? 'now' : 'open',
  }));
}
