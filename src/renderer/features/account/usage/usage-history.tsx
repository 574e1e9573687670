import { useInfiniteQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Gauge } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDay } from '#renderer/platform/locale/format.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { BillingPage } from '#shared/account/usage.ts';
import { formatCreditAmount, parseStrictDateTime, unavailableText } from './usage-format.ts';
import { usageFailureTexts } from './usage-failures.ts';
import { useBillingSessionTitles } from './use-billing-session-titles.ts';

/** Lists what each task has used, newest first. */
export function UsageHistory() {
  const { getBillings } = useRpc().auth;
  const language = useAtomValue(languageAtom);
  const history = useInfiniteQuery({
    queryKey: getBillings.queryKey({}),
    queryFn: ({ pageParam }) => getBillings.query({ cursor: pageParam }),
    initialPageParam: '',
    getNextPageParam: (page) => page.next_cursor,
  });
  const loaded = history.data?.pages.flatMap((page) => page.items) ?? [];
  // A task that runs between two loads shifts the pages, so an item can arrive twice.
  const items = [...new Map(loaded.map((item) => [item.id, item])).values()];
  const untitled = items.flatMap((item) => (!item.detail.title && item.session_id) || []);
  const titles = useBillingSessionTitles(untitled);

  if (history.isPending) return <SkeletonLines label={t('design.loading')} />;
  if (history.isLoadingError) {
    const retry = (): void => void history.refetch();
    return <ErrorState error={history.error} texts={usageFailureTexts} onRetry={retry} />;
  }
  if (items.length === 0) {
    return <EmptyState icon={Gauge} title={t('usage.empty')} text={t('usage.empty.text')} />;
  }
  const showMore = (): void => void history.fetchNextPage();
  const hasFailed = history.isFetchNextPageError && !history.isFetchingNextPage;
  return (
    <>
      <List label={t('usage.history')}>
        {toRows(items, titles).map(({ id, title, day, amount, unit }) => (
          <ListRow key={id} title={title} text={day}>
            <span className="tabular-nums">
              {t(`usage.amount.${unit}`, { amount: formatCreditAmount(amount, language) })}
            </span>
          </ListRow>
        ))}
      </List>
      {hasFailed && (
        <ErrorState error={history.error} texts={usageFailureTexts} onRetry={showMore} />
      )}
      {history.hasNextPage && !hasFailed && (
        <Button isBusy={history.isFetchingNextPage} onClick={showMore}>
          {t('usage.more')}
        </Button>
      )}
    </>
  );
}

/** A task uses several sessions, for example one to get its title, so its whole amounts of a day are added. */
function toRows(items: BillingPage['items'], titles: ReadonlyMap<string, string | null>) {
  const rows = new Map<string, { title: string; day: string } & BillingPage['items'][number]>();
  for (const item of items) {
    const title = item.detail.title ?? titles.get(item.session_id ?? '') ?? t('usage.untitled');
    const date = parseStrictDateTime(item.created_at);
    const day = date ? formatDay(date) : unavailableText;
    const key = /^\d+$/.test(item.amount) ? JSON.stringify([title, day, item.unit]) : item.id;
    const earlier = rows.get(key);
    const amount = earlier ? String(BigInt(earlier.amount) + BigInt(item.amount)) : item.amount;
    rows.set(key, { ...(earlier ?? item), title, day, amount });
  }
  return [...rows.values()];
}
