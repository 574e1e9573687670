import { ChevronUp, ListTodo } from 'lucide-react';
import { useState } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { findRunningPlan, formatProgress, readTodos, TodoItems } from '../rows/todo-list.tsx';
import { useConversationState } from './use-conversation.ts';

/** Keeps the plan of the running turn in view above the composer. */
export function PinnedPlan() {
  const todos = readTodos(useConversationState(findRunningPlan));
  const [isOpen, setIsOpen] = useState(false);
  if (todos.length === 0) return null;
  const current =
    todos.find(({ status }) => status === 'now') ?? todos.find(({ status }) => status === 'open');
  return (
    <section
      aria-label={t('chat.plan')}
      className="mb-1.5 rounded-card border border-line bg-raised"
    >
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className="flex h-9 w-full items-center gap-2 rounded-card px-3 text-left text-muted hover:text-ink"
      >
        <ListTodo size={16} aria-hidden />
        <span className="shrink-0 tabular-nums">{`${t('chat.plan')} ${formatProgress(todos)}`}</span>
        <span className="flex-1 truncate text-ink">{!isOpen && current?.content}</span>
        <ChevronUp size={14} aria-hidden className={classNames(isOpen && 'rotate-180')} />
      </button>
      {isOpen && (
        <div tabIndex={0} className="max-h-[25vh] overflow-y-auto px-3 pb-3">
          <TodoItems todos={todos} />
        </div>
      )}
    </section>
  );
}
