import { Store } from 'lucide-react';
import type { ReactNode } from 'react';
import { cardFrame } from '../design/card.tsx';
import { Skeleton } from '../design/skeleton.tsx';
import { EmptyState } from '../design/states.tsx';
import { t } from '../locale/t.ts';

const placeholders = [1, 2, 3, 4, 5, 6];

/** Holds the place of a market's cards while they load. */
export function MarketSkeletonGrid() {
  return (
    <div
      role="status"
      aria-label={t('skills.loading')}
      className="grid animate-late grid-cols-[repeat(auto-fill,minmax(min(16rem,100%),1fr))] gap-2"
    >
      {placeholders.map((card) => (
        <div key={card} className={`flex h-[6.25rem] flex-col gap-3 px-3.5 py-3 ${cardFrame}`}>
          <div className="flex items-center gap-3">
            <Skeleton className="size-9" />
            <Skeleton className="h-3.5 w-28" />
          </div>
          <Skeleton className="h-3 w-full" />
        </div>
      ))}
    </div>
  );
}

interface SkillMarketEmptyStateProps {
  /** Shows the plain state that organisations know from their other lists. */
  useStandardEnterpriseEmptyState: boolean;
  title: string;
  action?: ReactNode;
}

/** Shows that a market offers nothing, and what the user can do instead. */
export function SkillMarketEmptyState(props: SkillMarketEmptyStateProps) {
  const { useStandardEnterpriseEmptyState: isStandard, title, action } = props;
  if (isStandard) {
    return (
      <EmptyState icon={Store} title={title}>
        {action}
      </EmptyState>
    );
  }
  return (
    <div className="flex flex-col items-center gap-3 rounded-card border border-dashed border-line-strong px-6 py-10 text-center">
      <Store size={24} className="text-faint" aria-hidden />
      <p className="text-muted">{title}</p>
      {action}
    </div>
  );
}
