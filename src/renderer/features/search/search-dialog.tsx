import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { Search } from 'lucide-react';
import { Dialog } from 'radix-ui';
import { useEffect, useEffectEvent, useId, useRef, useState, type KeyboardEvent } from 'react';
import { useSettingsPages } from '#renderer/platform/workbench/window-layout.ts';
import { useSidebarContent } from '#renderer/platform/tasks/use-sidebar.ts';
import { toBackgroundTask } from '#renderer/platform/cloud-tasks/background-task.ts';
import {
  useCloudTaskList,
  useRemoteTaskSearchRows,
} from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { DialogContent } from '#renderer/platform/design/dialog-content.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { KeyHint } from '#renderer/platform/design/key-hint.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDay } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSidebarEntries } from '#renderer/platform/workbench/use-sidebar-entries.ts';
import { defaultSearchLimit } from '#shared/sidebar/sidebar-requests.ts';
import { Highlighted } from './highlighted.tsx';
import {
  backgroundEntries,
  commandEntries,
  documentEntries,
  hitEntries,
  isNamed,
  recentEntries,
  type SearchEntry,
  type SearchGroup,
} from './search-entries.ts';

export function SearchDialog({ onClose }: { onClose: () => void }) {
  const listId = useId();
  const [query, setQuery] = useState('');
  const [activeKey, setActiveKey] = useState<string>();
  const [isEntered, setIsEntered] = useState(false);
  const found = useSearch(query);
  const { groups, isOutdated, error } = found;
  const entries = groups.flatMap((group) => group.entries);
  const active = entries.find(({ key }) => key === activeKey) ?? entries[0];

  const choose = (entry: SearchEntry): void => {
    onClose();
    entry.choose();
  };
  // Whoever types and presses Enter at once means the first result of the whole query.
  const chooseFirst = useEffectEvent(() => active && choose(active));
  useEffect(() => {
    if (isEntered && !isOutdated && !error) chooseFirst();
  }, [isEntered, isOutdated, error]);
  const handleKeyDown = (event: KeyboardEvent): void => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Enter' && isOutdated && !activeKey) {
      setIsEntered(true);
    } else if (!active) {
      return;
    } else if (step) {
      const next = entries.indexOf(active) + step;
      setActiveKey(entries.at(next % entries.length)!.key);
      setIsEntered(false);
    } else if (event.key === 'Enter') {
      choose(active);
    } else {
      return;
    }
    event.preventDefault();
  };
  return (
    <Dialog.Root open onOpenChange={(isOpen) => isOpen || onClose()}>
      <Dialog.Portal>
        <Dialog.Overlay className="fixed inset-0 z-40 animate-appear bg-scrim" />
        <DialogContent
          aria-describedby={undefined}
          className="fixed inset-x-0 top-[12vh] z-40 mx-auto flex max-h-[70vh] w-[calc(100vw-2rem)] max-w-xl animate-rise flex-col rounded-card bg-raised shadow-floating outline-none"
        >
          <Dialog.Title className="sr-only">{t('search.open')}</Dialog.Title>
          <div className="flex items-center gap-3 border-b border-line px-4">
            <Search size={16} className="text-muted" aria-hidden />
            <input
              role="combobox"
              aria-label={t('search.placeholder')}
              aria-expanded
              aria-controls={listId}
              aria-activedescendant={active && `${listId}-${active.key}`}
              placeholder={t('search.placeholder')}
              spellCheck={false}
              maxLength={500}
              value={query}
              onChange={({ target }) => {
                setQuery(target.value);
                setActiveKey(undefined);
                setIsEntered(false);
              }}
              onKeyDown={handleKeyDown}
              className="h-12 flex-1 bg-transparent outline-none"
            />
          </div>
          <ResultList
            id={listId}
            found={found}
            query={query}
            active={active}
            onPoint={setActiveKey}
            onChoose={choose}
          />
        </DialogContent>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

interface ResultListProps {
  id: string;
  found: ReturnType<typeof useSearch>;
  query: string;
  active: SearchEntry | undefined;
  onPoint: (key: string) => void;
  onChoose: (entry: SearchEntry) => void;
}

function ResultList({ id, found, query, active, onPoint, onChoose }: ResultListProps) {
  const { groups, hasMoreTasks, isSearching, error } = found;
  return (
    <div
      id={id}
      role="listbox"
      aria-label={t('search.results')}
      className="min-h-0 overflow-y-auto p-2"
    >
      {groups.map(({ heading, entries: members }) => (
        <div key={heading} role="group" aria-label={heading}>
          <p aria-hidden className="px-2 pt-2 pb-1 text-small text-muted">
            {heading}
          </p>
          {members.map((entry) => (
            <EntryRow
              key={entry.key}
              id={`${id}-${entry.key}`}
              entry={entry}
              query={query}
              isActive={entry === active}
              onPoint={() => onPoint(entry.key)}
              onChoose={() => onChoose(entry)}
            />
          ))}
        </div>
      ))}
      {hasMoreTasks && <p className="px-2 py-3 text-small text-muted">{t('search.more')}</p>}
      {error && (
        <p role="alert" className="px-2 py-6 text-center text-danger">
          {failureText(error)}
        </p>
      )}
      {groups.length === 0 && !isSearching && !error && (
        <p className="px-2 py-6 text-center text-muted">{t('search.none')}</p>
      )}
    </div>
  );
}

interface EntryRowProps {
  id: string;
  entry: SearchEntry;
  query: string;
  isActive: boolean;
  onPoint: () => void;
  onChoose: () => void;
}

function EntryRow({ id, entry, query, isActive, onPoint, onChoose }: EntryRowProps) {
  const { icon: Icon, title, keywords, date, shortcut, isPart } = entry;
  const row = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isActive) row.current?.scrollIntoView({ block: 'nearest' });
  }, [isActive]);
  return (
    <div
      ref={row}
      id={id}
      role="option"
      aria-selected={isActive}
      // Unlike pointer enter, this does not fire when the list scrolls under a resting pointer.
      onPointerMove={() => isActive || onPoint()}
      onClick={onChoose}
      className={classNames(
        'flex min-h-8 items-center gap-2.5 rounded-control px-2 py-1',
        isPart && 'pl-8.5 text-small text-muted',
        isActive && 'bg-hover',
      )}
    >
      {!isPart && <Icon size={16} className="text-muted" aria-hidden />}
      <span className="min-w-0 flex-1 truncate">
        <Highlighted text={title} query={query} />
        {keywords && query && (
          <>
            {' '}
            <span className="ml-1 text-small text-muted">
              <Highlighted text={keywords} query={query} />
            </span>
          </>
        )}
      </span>
      {date && <span className="shrink-0 text-small text-muted">{formatDay(date)}</span>}
      {shortcut && <KeyHint shortcut={shortcut} />}
    </div>
  );
}

function useSearch(query: string) {
  const links = useSidebarEntries();
  const settingsPages = useSettingsPages();
  const { chats, artifactSpace } = useRpc();
  const isEmpty = query.trim() === '';
  const content = useSidebarContent();
  const inBackground = useCloudTaskList()?.tasks.map(toBackgroundTask);
  const remoteRows = useRemoteTaskSearchRows(query);
  const found = useQuery({
    ...chats.searchChatsByContent.queryOptions({ query }),
    enabled: !isEmpty,
    // The previous results stay visible while the next ones load.
    placeholderData: keepPreviousData,
  });
  const files = useQuery({
    ...artifactSpace.listLocal.queryOptions({ request: { query: query.trim() } }),
    enabled: !isEmpty && links.some(({ view }) => view.type === 'artifact-space'),
    placeholderData: keepPreviousData,
  });
  const tasks = isEmpty
    ? recentEntries([...(content?.tasks.values() ?? []), ...(inBackground ?? [])])
    : [...hitEntries(found.data ?? [], query.trim()), ...backgroundEntries(remoteRows)];
  const commands = {
    heading: t('search.commands'),
    entries: commandEntries(query, links, settingsPages),
  };
  const isCommandNamed = commands.entries.some((entry) => isNamed(entry, query));
  const groups: SearchGroup[] = [
    ...(isCommandNamed ? [commands] : []),
    { heading: t(isEmpty ? 'search.recent' : 'search.tasks'), entries: tasks },
    { heading: t('search.files'), entries: isEmpty ? [] : documentEntries(files.data) },
    ...(isCommandNamed ? [] : [commands]),
  ];
  return {
    groups: groups.filter(({ entries }) => entries.length > 0),
    hasMoreTasks: !isEmpty && found.data?.length === defaultSearchLimit,
    isSearching: found.isFetching || files.isFetching,
    /** True while the tasks are those of an earlier query, or still missing. */
    isOutdated: !isEmpty && (found.isPending || found.isPlaceholderData),
    error: found.error,
  };
}
