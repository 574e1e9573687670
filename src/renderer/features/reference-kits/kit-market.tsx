import { useInfiniteQuery, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Check, Images } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { CategoryBar } from '#renderer/platform/market/category-bar.tsx';
import { MarketGrid } from '#renderer/platform/market/market-grid.tsx';
import { useSettledText } from '#renderer/platform/market/use-settled-text.ts';
import { referenceKitDisplayName } from '#shared/reference-kits/names.ts';
import type { ReferenceKitList } from '#shared/reference-kits/records.ts';
import { KitCard } from './kit-card.tsx';
import { KitPage } from './kit-page.tsx';
import { kitFailureTexts, readResult } from './kit-results.ts';

const everything = '';
const progressIntervalMs = 1000;

/** Lists the kits that the market offers. Without any, it shows only that. */
export function KitMarket({ onOpen }: { onOpen: (id: string) => void }) {
  const { referenceKits } = useRpc();
  const language = useAtomValue(languageAtom);
  const [search, setSearch] = useState('');
  const [categoryCode, setCategoryCode] = useState(everything);
  const query = useSettledText(search);
  const request = { query, ...(categoryCode && { categoryCode }) };
  const list = useInfiniteQuery({
    queryKey: referenceKits.listMarket.queryKey(request),
    queryFn: async ({ pageParam: cursor, signal }) =>
      readResult(await referenceKits.listMarket.query({ ...request, cursor }, { signal })),
    initialPageParam: 1,
    getNextPageParam: ({ hasMore, page }) => (hasMore ? page + 1 : undefined),
  });
  const categories = useQuery({
    ...referenceKits.listCategories.queryOptions(),
    select: readResult,
  });
  const isFiltered = query !== undefined || categoryCode !== everything;
  const kits = list.data?.pages.flatMap(({ items }) => items) ?? [];
  const isEmpty = list.isSuccess && kits.length === 0 && !isFiltered;
  if (isEmpty) {
    return (
      <EmptyState
        icon={Images}
        title={t('referenceKits.market.empty')}
        text={t('referenceKits.market.emptyText')}
      />
    );
  }
  const offered = (categories.data ?? []).map((category) => ({
    id: category.code,
    label: referenceKitDisplayName({ ...category, nameDisplay: null }, language),
  }));
  return (
    <>
      <div className="mb-3">
        <SearchField label={t('referenceKits.search')} value={search} onChange={setSearch} />
      </div>
      {offered.length > 0 && (
        <CategoryBar
          label={t('referenceKits.categories')}
          value={categoryCode}
          onChange={setCategoryCode}
          categories={[{ id: everything, label: t('referenceKits.allCategories') }, ...offered]}
        />
      )}
      <MarketGrid
        label={t('referenceKits.market')}
        list={list}
        failureTexts={kitFailureTexts}
        empty={<EmptyState icon={Images} title={t('referenceKits.market.nothingFound')} />}
      >
        {kits.map((kit) => {
          const name = referenceKitDisplayName({ ...kit, nameDisplay: null }, language);
          return (
            <KitCard
              key={kit.id}
              title={name}
              text={kit.description}
              cover={kit.covers[0]}
              onOpen={() => onOpen(kit.id)}
            >
              <AddButton id={kit.id} name={name} />
            </KitCard>
          );
        })}
      </MarketGrid>
    </>
  );
}

/** Describes a kit of the market before it is added. */
export function MarketKitPage({ id, onBack }: { id: string; onBack: () => void }) {
  const { referenceKits } = useRpc();
  const language = useAtomValue(languageAtom);
  const detail = useQuery({
    ...referenceKits.marketDetail.queryOptions({ id }),
    select: readResult,
  });
  if (detail.isPending) return <SkeletonLines label={t('design.loading')} />;
  if (detail.isError) {
    return <ErrorState error={detail.error} texts={kitFailureTexts} onRetry={onBack} />;
  }
  const name = referenceKitDisplayName(detail.data, language);
  return (
    <KitPage
      kit={detail.data}
      onBack={onBack}
      actions={<AddButton id={id} name={name} isPrimary />}
    />
  );
}

function AddButton({ id, name, isPrimary }: { id: string; name: string; isPrimary?: boolean }) {
  const { referenceKits } = useRpc();
  const queryClient = useQueryClient();
  const addition = useMutation({
    mutationFn: async () => readResult(await referenceKits.addFromMarket.mutate({ id })),
    meta: { showsFailure: true },
    onError: (error) => showErrorToast(error, kitFailureTexts),
    onSettled: () => queryClient.invalidateQueries(referenceKits.list.queryFilter()),
  });
  const findProgress = (kits: ReferenceKitList | undefined) =>
    kits?.adding.find(({ marketId }) => marketId === id)?.progress;
  const own = useQuery({
    ...referenceKits.list.queryOptions(),
    select: readResult,
    refetchInterval({ state: { data } }) {
      const isAdding = addition.isPending || (data?.ok && findProgress(data.data));
      return isAdding ? progressIntervalMs : false;
    },
  });
  const progress = findProgress(own.data);
  if (own.data?.items.some(({ marketId }) => marketId === id)) {
    return (
      <span className="flex items-center gap-1 text-small text-muted">
        <Check size={14} aria-hidden />
        {t('referenceKits.added')}
      </span>
    );
  }
  return (
    <Button
      size={isPrimary ? 'normal' : 'small'}
      kind={isPrimary ? 'primary' : 'secondary'}
      isBusy={addition.isPending || progress !== undefined}
      aria-label={t('referenceKits.addNamed', { name })}
      onClick={() => addition.mutate()}
    >
      {progress && progress.total > 0
        ? t('referenceKits.adding', { done: progress.done, total: progress.total })
        : t('referenceKits.add')}
    </Button>
  );
}
