import { useMutation, useQuery } from '@tanstack/react-query';
import { Images, RotateCw } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { GuestView } from '#renderer/platform/guests/guest-view.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSettledText } from '#renderer/platform/market/use-settled-text.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';

const slot = 'material-library';

/** Shows the organisation's material library. */
export default function MaterialsView() {
  const { materials } = useRpc();
  const [isSearching, setIsSearching] = useState(false);
  // The view itself shows a failure.
  const opening = useMutation({
    ...materials.open.mutationOptions(),
    meta: { showsFailure: true },
  });
  const membership = useQuery(materials.refreshMembership.queryOptions());
  const open = useEffectEvent(() => opening.mutate({ slot }));
  useEffect(() => open(), []);
  const isUnavailable = opening.isError || opening.data === false;
  return (
    <>
      <MainHeader title={t('partners.materials')}>
        {membership.data && (
          <Button kind="quiet" size="small" onClick={() => setIsSearching(true)}>
            {t('partners.members')}
          </Button>
        )}
      </MainHeader>
      {membership.data === false && <Notice tone="info">{t('partners.noMember')}</Notice>}
      {isUnavailable ? (
        <EmptyState
          icon={Images}
          title={t('partners.unavailable')}
          text={t('partners.unavailable.text')}
        >
          <Button icon={RotateCw} onClick={() => opening.mutate({ slot })}>
            {t('common.retry')}
          </Button>
        </EmptyState>
      ) : (
        <GuestView
          slot={slot}
          label={t('partners.materials')}
          onClosed={() => opening.mutate({ slot })}
          className="min-h-0 flex-1"
        />
      )}
      {isSearching && <MemberSearch onClose={() => setIsSearching(false)} />}
    </>
  );
}

function MemberSearch({ onClose }: { onClose: () => void }) {
  const { materials } = useRpc();
  const [search, setSearch] = useState('');
  const text = useSettledText(search) ?? '';
  const { data } = useQuery(materials.searchMembers.queryOptions({ text }));
  return (
    <Dialog isOpen onClose={onClose} title={t('partners.members')}>
      <div className="mb-3">
        <SearchField label={t('partners.members.search')} value={search} onChange={setSearch} />
      </div>
      {!data && <SkeletonLines label={t('partners.members')} />}
      {data?.status === 'unavailable' && <p role="alert">{t('partners.members.unavailable')}</p>}
      {data?.status === 'ok' &&
        (data.members.length > 0 ? (
          <List label={t('partners.members')} isLabelHidden isPlain>
            {data.members.map(({ id, name }) => (
              <ListRow key={id} title={name} />
            ))}
          </List>
        ) : (
          <p className="text-muted">{t('partners.members.none')}</p>
        ))}
    </Dialog>
  );
}
