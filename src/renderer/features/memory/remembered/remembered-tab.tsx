import { keepPreviousData, useQuery, useSuspenseQuery } from '@tanstack/react-query';
import { Brain, Plus } from 'lucide-react';
import { useDeferredValue, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { List } from '#renderer/platform/design/list.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { Entry } from './entry.ts';
import { EntryDialog } from './entry-dialog.tsx';
import { EntryRow } from './entry-row.tsx';
import { MemoryMenu } from './memory-menu.tsx';

const pageSize = 20;

export function RememberedTab() {
  const { awareness } = useRpc();
  const [search, setSearch] = useState('');
  const [dailyLimit, setDailyLimit] = useState(pageSize);
  const [edited, setEdited] = useState<Entry | 'new'>();
  const query = useDeferredValue(search.trim());
  const stored = useSuspenseQuery(awareness.listEntries.queryOptions()).data;
  const daily = useQuery({
    ...awareness.listDailyEntries.queryOptions({ query, limit: dailyLimit }),
    placeholderData: keepPreviousData,
  }).data;
  const matching = stored.filter(({ text }) => text.toLowerCase().includes(query.toLowerCase()));
  const sections = (['user', 'memory'] as const).map((target) => ({
    name: target,
    entries: matching
      .filter((entry) => entry.target === target)
      .map((entry): Entry => ({ kind: 'entry', stored: entry })),
  }));
  const notes = daily?.entries.map((entry): Entry => ({ kind: 'daily', stored: entry })) ?? [];
  const shown = [...sections, { name: 'daily' as const, entries: notes }].filter(
    ({ entries }) => entries.length > 0,
  );
  const isEmpty = daily !== undefined && shown.length === 0;
  return (
    <>
      <div className="mb-4 flex flex-wrap items-center gap-2">
        <SearchField label={t('memory.search')} value={search} onChange={setSearch} />
        <span className="flex-1" />
        <Button icon={Plus} onClick={() => setEdited('new')}>
          {t('memory.add')}
        </Button>
        <MemoryMenu />
      </div>
      {shown.map(({ name, entries }) => (
        <List key={name} label={t(`memory.${name}`)}>
          {entries.map((entry, index) => (
            // An edited entry keeps its place, and so the button that has opened the dialog keeps the focus.
            <EntryRow key={index} entry={entry} onEdit={() => setEdited(entry)} />
          ))}
        </List>
      ))}
      {daily?.hasMore && (
        <Button kind="quiet" onClick={() => setDailyLimit(dailyLimit + 5 * pageSize)}>
          {t('memory.showMore')}
        </Button>
      )}
      {isEmpty && query === '' && (
        <EmptyState icon={Brain} title={t('memory.empty')} text={t('memory.empty.text')} />
      )}
      {isEmpty && query !== '' && (
        <p role="status" className="text-muted">
          {t('memory.noMatch')}
        </p>
      )}
      {edited && (
        <EntryDialog
          entry={edited === 'new' ? undefined : edited}
          onClose={() => setEdited(undefined)}
        />
      )}
    </>
  );
}
