import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import { t } from '../locale/t.ts';
import { classNames } from './class-names.ts';

interface ScrollBoxProps {
  className?: string;
  children: ReactNode;
}

/** Scrolls what does not fit, and says below how much is out of sight. */
export function ScrollBox({ className, children }: ScrollBoxProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const [below, setBelow] = useState(0);
  const measure = useCallback(() => {
    const { scrollHeight, clientHeight, scrollTop } = scroller.current!;
    const lineHeight =
      Number.parseFloat(getComputedStyle(scroller.current!.firstElementChild!).lineHeight) || 20;
    setBelow(Math.round((scrollHeight - clientHeight - scrollTop) / lineHeight));
  }, []);
  useEffect(() => {
    const observer = new ResizeObserver(measure);
    observer.observe(scroller.current!);
    observer.observe(scroller.current!.firstElementChild!);
    return () => observer.disconnect();
  }, [measure]);
  const showMore = (): void =>
    scroller.current?.scrollBy({ top: scroller.current.clientHeight * 0.9, behavior: 'smooth' });
  return (
    <div className={classNames('flex min-h-0 flex-col', className)}>
      <div ref={scroller} tabIndex={0} onScroll={measure} className="min-h-0 overflow-auto">
        {children}
      </div>
      {below > 0 && (
        <button
          type="button"
          onClick={showMore}
          className="shrink-0 pt-1 text-left text-small font-medium text-accent"
        >
          {t('interaction.below', { count: below })}
        </button>
      )}
    </div>
  );
}
