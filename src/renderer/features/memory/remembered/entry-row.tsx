import { useMutation } from '@tanstack/react-query';
import { Pencil, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRemovedRowFocus } from '#renderer/platform/design/use-removed-row-focus.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDay } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useRefreshEntries } from '../memory-changes.ts';
import { memoryFailures } from '../memory-failures.ts';
import { dateOf, type Entry, shorten, taskOf } from './entry.ts';

export function EntryRow({ entry, onEdit }: { entry: Entry; onEdit: () => void }) {
  const remove = useDeleteEntry();
  const row = useRemovedRowFocus();
  const { text } = entry.stored;
  const askAndDelete = async (): Promise<void> => {
    const question = { title: t('memory.delete.title'), text: shorten(text), isDangerous: true };
    if (await confirm({ ...question, action: t('memory.delete.action') })) remove.mutate(entry);
  };
  return (
    <li ref={row} className="flex items-start gap-3 py-2.5 pr-2 pl-4">
      <div className="min-w-0 flex-1">
        <LongText key={text} text={text} />
        <Origin entry={entry} />
      </div>
      <div className="flex shrink-0">
        <IconButton
          icon={Pencil}
          label={t('memory.edit', { text: shorten(text) })}
          onClick={onEdit}
        />
        <IconButton
          icon={Trash2}
          label={t('memory.delete', { text: shorten(text) })}
          onClick={() => void askAndDelete()}
        />
      </div>
    </li>
  );
}

/** Says when the entry was remembered, in which task, and whether it is more or less important than others. */
function Origin({ entry }: { entry: Entry }) {
  const date = dateOf(entry);
  const task = taskOf(entry);
  const importance = entry.kind === 'entry' ? entry.stored.importance : 'normal';
  if (!date && !task && importance === 'normal') return null;
  return (
    <p className="mt-0.5 flex flex-wrap gap-x-3 text-small text-muted">
      {importance !== 'normal' && <span>{t(`memory.importance.${importance}`)}</span>}
      {date && <span>{formatDay(date)}</span>}
      {task && (
        <button
          type="button"
          className="max-w-full truncate rounded-control hover:text-ink hover:underline"
          onClick={() => mainNavigation.navigate({ type: 'chat', chatId: task.chatId })}
        >
          {t('memory.from', { name: task.name || t('memory.unnamedTask') })}
        </button>
      )}
    </p>
  );
}

const shownLines = 4;
const shownLength = 280;

function LongText({ text }: { text: string }) {
  const [isOpen, setIsOpen] = useState(false);
  const isLong = text.length > shownLength || text.split('\n').length > shownLines;
  return (
    <>
      <p
        className={`selectable wrap-anywhere whitespace-pre-wrap ${isLong && !isOpen ? 'line-clamp-4' : ''}`}
      >
        {text}
      </p>
      {isLong && (
        <button
          type="button"
          aria-expanded={isOpen}
          className="rounded-control text-small text-accent hover:underline"
          onClick={() => setIsOpen(!isOpen)}
        >
          {t(isOpen ? 'memory.showLess' : 'memory.showMore')}
        </button>
      )}
    </>
  );
}

function useDeleteEntry() {
  const { awareness } = useRpc();
  return useMutation({
    // The row may show another entry by the time that the user has confirmed.
    mutationFn: async (entry: Entry) => {
      if (entry.kind === 'entry') {
        const { target, text } = entry.stored;
        await awareness.deleteEntry.mutate({ target, text });
      } else {
        const { date, chatId, text } = entry.stored;
        await awareness.deleteDailyEntry.mutate({ date, chatId, text });
      }
    },
    meta: { showsFailure: true },
    onError: (error) => showErrorToast(error, memoryFailures),
    onSettled: useRefreshEntries(),
  });
}
