import type { ReactNode } from 'react';
import { Button } from '../design/button.tsx';
import { CardGrid } from '../design/card.tsx';
import type { FailureTexts } from '../design/failure-text.ts';
import { ErrorState } from '../design/states.tsx';
import { t } from '../locale/t.ts';
import { MarketSkeletonGrid } from './market-states.tsx';

interface MarketGridProps {
  label: string;
  list: {
    isPending: boolean;
    isError: boolean;
    error: unknown;
    hasNextPage?: boolean;
    isFetchingNextPage?: boolean;
    isFetchNextPageError?: boolean;
    fetchNextPage?: () => Promise<unknown>;
    refetch: () => Promise<unknown>;
  };
  failureTexts?: FailureTexts;
  /** Shown if the market offers nothing. */
  empty: ReactNode;
  children: readonly ReactNode[];
}

/** Lays out the cards of a market, or shows why there are none. */
export function MarketGrid({ label, list, failureTexts, empty, children }: MarketGridProps) {
  if (list.isPending) return <MarketSkeletonGrid />;
  if (list.isError && children.length === 0) {
    return (
      <ErrorState error={list.error} texts={failureTexts} onRetry={() => void list.refetch()} />
    );
  }
  // A page may hold only items that are not shown, and a later one others.
  if (children.length === 0 && !list.hasNextPage) return empty;
  const showMore = (): void => void list.fetchNextPage?.();
  const hasFailed = list.isFetchNextPageError && !list.isFetchingNextPage;
  return (
    <>
      {children.length > 0 && <CardGrid label={label}>{children}</CardGrid>}
      {hasFailed && <ErrorState error={list.error} texts={failureTexts} onRetry={showMore} />}
      {list.hasNextPage && !hasFailed && (
        <div className="mt-4 flex justify-center">
          <Button isBusy={list.isFetchingNextPage} onClick={showMore}>
            {t('extensions.showMore')}
          </Button>
        </div>
      )}
    </>
  );
}
