import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConfirmationReference } from '#shared/pages/access.ts';

interface MemberPickerProps {
  reference: ConfirmationReference;
  ownerId: string | undefined;
  selected: string[];
  onChange: (selected: string[]) => void;
}

/** Lets the user search the organisation and choose who may open the page. */
export function MemberPicker({ reference, ownerId, selected, onChange }: MemberPickerProps) {
  const [search, setSearch] = useState('');
  const query = { page: 1, limit: 20, usernameLike: search.trim() };
  const found = useQuery({
    ...useRpc().pages.searchConfirmationMembers.queryOptions({ ...reference, query }),
    placeholderData: keepPreviousData,
  });
  const members = found.data?.members.filter(({ userId }) => userId !== ownerId);
  const toggle = (userId: string, isOn: boolean): void =>
    onChange(isOn ? [...selected, userId] : selected.filter((id) => id !== userId));
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-center justify-between gap-3">
        <SearchField label={t('pages.confirm.searchMembers')} value={search} onChange={setSearch} />
        <p className="text-muted">{t('pages.confirm.selected', { count: selected.length })}</p>
      </div>
      {found.isError && <ErrorState error={found.error} onRetry={() => void found.refetch()} />}
      {members?.length === 0 && <p className="text-muted">{t('pages.confirm.noMembers')}</p>}
      <List label={t('pages.access.members')} isLabelHidden isPlain>
        {members?.map(({ userId, userName }) => (
          <ListRow key={userId} title={userName}>
            <Switch
              label={userName}
              isOn={selected.includes(userId)}
              onChange={(isOn) => toggle(userId, isOn)}
            />
          </ListRow>
        ))}
      </List>
    </div>
  );
}
