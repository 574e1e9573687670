import { useMutation } from '@tanstack/react-query';
import { RotateCw } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import {
  artifactCategories,
  type ArtifactCategory,
  type ArtifactItem,
  type ListRequestInput,
} from '#shared/artifact-space/records.ts';
import { pagesFlag } from '#shared/pages/flag.ts';
import { CreationsTab } from '../creations/creations-tab.tsx';
import { useArtifactSpace } from '../page/space-context.ts';
import { useReloadLists } from '../page/use-artifact-list.ts';
import { UploadButton, UploadList } from '../uploads/uploads.tsx';
import { ArtifactList } from './artifact-list.tsx';

const orders = {
  newest: { sort: 'newest' },
  oldest: { sort: 'oldest' },
  recent: { sort: 'recent' },
  largest: { sortBy: 'size' },
} as const;

const orderNames = ['newest', 'oldest', 'recent', 'largest'] as const;

interface Filter {
  query: string;
  category: ArtifactCategory | 'all';
  order: keyof typeof orders;
}

/** Renders the list of artifacts with its tabs, filters and uploads. */
export function Library({ onOpen }: { onOpen: (item: ArtifactItem) => void }) {
  const { procedures } = useArtifactSpace();
  const tabs = [
    'mine',
    'favorites',
    ...(useFeatureFlag('flickoWorkspaceEnabled') ? (['creative'] as const) : []),
  ] as const;
  const includePageApps = useFeatureFlag(pagesFlag);
  const [tab, setTab] = useState<(typeof tabs)[number]>('mine');
  const [filter, setFilter] = useState<Filter>({ query: '', category: 'all', order: 'newest' });
  const refresh = useMutation({
    ...procedures.refreshLocal.mutationOptions(),
    onSettled: useReloadLists(),
  });
  const { query, category, order } = filter;
  const request = useMemo<ListRequestInput>(
    () => ({
      tab: tab === 'favorites' ? tab : 'mine',
      query: query.trim().slice(0, 200),
      categories: category === 'all' ? [] : [category],
      includePageApps,
      ...orders[order],
    }),
    [tab, query, category, order, includePageApps],
  );
  return (
    <>
      <MainHeader title={t('artifactSpace.title')} />
      <div className="@container mx-auto flex min-h-0 w-full max-w-4xl flex-1 flex-col px-6 pt-2">
        <PageIntro text={t('artifactSpace.intro')}>
          <div className="flex gap-2">
            <IconButton
              icon={RotateCw}
              label={t('artifactSpace.refresh')}
              disabled={refresh.isPending}
              onClick={() => refresh.mutate({ force: true })}
            />
            <UploadButton />
          </div>
        </PageIntro>
        <div className="mb-4 flex gap-4 border-b border-line">
          {tabs.map((each) => (
            <button
              key={each}
              type="button"
              aria-pressed={each === tab}
              className="-mb-px h-9 border-b-2 border-transparent text-muted transition-colors hover:text-ink aria-pressed:border-accent aria-pressed:font-medium aria-pressed:text-ink"
              onClick={() => setTab(each)}
            >
              {t(`artifactSpace.tab.${each}`)}
            </button>
          ))}
        </div>
        <div className="mb-3 flex flex-wrap items-center gap-2 empty:hidden">
          {tab !== 'creative' && <Filters filter={filter} onChange={setFilter} />}
        </div>
        <UploadList />
        {tab === 'creative' ? <CreationsTab /> : <ArtifactList request={request} onOpen={onOpen} />}
      </div>
    </>
  );
}

interface FiltersProps {
  filter: Filter;
  onChange: (filter: Filter) => void;
}

function Filters({ filter, onChange }: FiltersProps) {
  const { query, category, order } = filter;
  const change = (fields: Partial<Filter>): void => onChange({ ...filter, ...fields });
  return (
    <>
      <SearchField
        label={t('artifactSpace.search')}
        value={query}
        onChange={(next) => change({ query: next })}
      />
      <Select
        isLabelHidden
        label={t('artifactSpace.category')}
        value={category}
        onChange={(next) => change({ category: next })}
        options={(['all', ...artifactCategories] as const).map((value) => ({
          value,
          label: t(`artifactSpace.category.${value}`),
        }))}
      />
      <Select
        isLabelHidden
        label={t('artifactSpace.order')}
        value={order}
        onChange={(next) => change({ order: next })}
        options={orderNames.map((value) => ({
          value,
          label: t(`artifactSpace.order.${value}`),
        }))}
      />
    </>
  );
}
