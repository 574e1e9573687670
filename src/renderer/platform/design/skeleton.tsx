import { classNames } from './class-names.ts';

/** Renders a loading placeholder. It fades in late, so that fast responses do not flicker. */
export function Skeleton({ className }: { className?: string }) {
  return (
    <div className="animate-late" aria-hidden>
      <div className={classNames('animate-pulse rounded-control bg-pressed', className)} />
    </div>
  );
}

/** Renders placeholders for lines of text that are loading. */
export function SkeletonLines({ label, count = 3 }: { label: string; count?: number }) {
  return (
    <div role="status" aria-label={label} className="flex flex-col gap-3">
      {Array.from({ length: count }, (_, index) => (
        <Skeleton key={index} className={index === count - 1 ? 'h-4 w-3/5' : 'h-4'} />
      ))}
    </div>
  );
}
