import { classNames } from './class-names.ts';

/** Stands where something will be. Invisible at first, so that quick answers do not flicker. */
export function Skeleton({ className }: { className?: string }) {
  return (
    <div className="animate-late" aria-hidden>
      <div className={classNames('animate-pulse rounded-control bg-pressed', className)} />
    </div>
  );
}

/** Lines of text that are on their way. */
export function SkeletonLines({ label, count = 3 }: { label: string; count?: number }) {
  return (
    <div role="status" aria-label={label} className="flex flex-col gap-3">
      {Array.from({ length: count }, (_, index) => (
        <Skeleton key={index} className={index === count - 1 ? 'h-4 w-3/5' : 'h-4'} />
      ))}
    </div>
  );
}
