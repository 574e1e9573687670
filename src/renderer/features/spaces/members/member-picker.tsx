import { useQuery } from '@tanstack/react-query';
import { useDeferredValue, useState } from 'react';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import { useSpaceClient } from '../use-spaces.ts';

interface MemberPickerProps {
  /** Those who are members already. */
  knownIds?: readonly string[];
  chosenIds: readonly string[];
  onChange: (ids: readonly string[]) => void;
}

/** Lets the user choose people of the organisation. */
export function MemberPicker({ knownIds = [], chosenIds, onChange }: MemberPickerProps) {
  const client = useSpaceClient();
  const scope = useSpaceScope();
  const [search, setSearch] = useState('');
  const keyword = useDeferredValue(search.trim());
  const people = useQuery({
    queryKey: ['collaboration-space', 'people', scope, keyword],
    queryFn: ({ signal }) => client.listCandidates(keyword, signal),
    placeholderData: (previous) => previous,
  });
  const offered = (people.data ?? []).filter(
    ({ id }) => id !== scope.userId && !knownIds.includes(id),
  );
  return (
    <fieldset className="flex flex-col gap-2">
      <legend className="mb-1.5 font-medium">{t('spaces.members.choose')}</legend>
      <SearchField
        label={t('spaces.members.search')}
        value={search}
        onChange={setSearch}
        isFullWidth
      />
      <div className="flex max-h-48 flex-col overflow-y-auto rounded-control border border-line px-2.5 py-1">
        {people.isPending && <SkeletonLines label={t('design.loading')} />}
        {people.isError && <p className="text-danger">{t('spaces.members.unavailable')}</p>}
        {people.isSuccess && offered.length === 0 && (
          <p className="py-1 text-muted">{t('spaces.members.nobody')}</p>
        )}
        {offered.map(({ id, name }) => (
          <label key={id} className="flex min-h-8 items-center gap-3">
            <input
              type="checkbox"
              className="size-4 shrink-0 accent-accent"
              checked={chosenIds.includes(id)}
              onChange={({ target }) =>
                onChange(
                  target.checked ? [...chosenIds, id] : chosenIds.filter((other) => other !== id),
                )
              }
            />
            <span className="truncate">{name}</span>
          </label>
        ))}
      </div>
    </fieldset>
  );
}
