import { Circle, CircleCheck, CircleDot, type LucideIcon } from 'lucide-react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { isRecord } from '#shared/json.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

interface Todo {
  content: string;
  status: string;
}

const icons: Partial<Record<string, LucideIcon>> = {
  completed: CircleCheck,
  in_progress: CircleDot,
};

/** The agent's list of steps, with how far it has come. */
export function TodoList({ parts }: { parts: readonly MessagePart[] }) {
  const todos = readTodos(parts[0]);
  if (todos.length === 0) return null;
  const done = todos.filter(({ status }) => status === 'completed').length;
  return (
    <section aria-label={t('chat.plan')} className="my-2 rounded-card border border-line px-4 py-3">
      <h2 className="flex justify-between text-small text-muted">
        {t('chat.plan')}
        <span className="tabular-nums">{`${done} / ${todos.length}`}</span>
      </h2>
      <ol className="selectable mt-2 flex flex-col gap-1.5">
        {todos.map(({ content, status }, index) => {
          const Icon = icons[status] ?? Circle;
          return (
            <li key={index} className="flex gap-2.5">
              <Icon
                size={16}
                aria-label={t(
                  `chat.todo.${status === 'completed' ? 'done' : status === 'in_progress' ? 'now' : 'open'}`,
                )}
                className={classNames(
                  'mt-0.5',
                  status === 'in_progress' ? 'text-accent' : 'text-faint',
                )}
              />
              <span
                className={classNames(
                  status === 'completed' && 'text-muted line-through decoration-line-strong',
                  status === 'in_progress' && 'font-medium',
                )}
              >
                {content}
              </span>
            </li>
          );
        })}
      </ol>
    </section>
  );
}

function readTodos(part: MessagePart | undefined): Todo[] {
  const input = part && 'input' in part && isRecord(part.input) ? part.input : {};
  const todos = Array.isArray(input.todos) ? (input.todos as unknown[]) : [];
  return todos.filter(isRecord).map(({ content, status }) => ({
    content: String(content),
    status: String(status),
  }));
}
