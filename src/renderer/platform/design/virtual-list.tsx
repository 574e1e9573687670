import { defaultRangeExtractor, useVirtualizer, type Range } from '@tanstack/react-virtual';
import {
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
  type ReactNode,
  type Ref,
} from 'react';
import { classNames } from './class-names.ts';

export interface VirtualListHandle {
  scrollToIndex(index: number): void;
  scrollToEnd(): void;
  /** As the page keys do where the focus is in the list. */
  scrollByPage(direction: 1 | -1): void;
  /** Moves no more than it takes to see it. */
  revealIndex(index: number): void;
}

/** As good as at the end: somebody who reads the last line. */
const endThreshold = 40;

interface VirtualListProps<Item> {
  label: string;
  items: readonly Item[];
  keyOf: (item: Item) => string;
  children: (item: Item, index: number) => ReactNode;
  /** A good guess, in pixels; rows are measured as soon as they are drawn. */
  estimateHeight: (item: Item) => number;
  /**
   * For what grows at its end, like a conversation: it opens there, stays there while the person is there,
   * and keeps its place when older items are put before the first.
   */
  isAnchoredToEnd?: boolean;
  /** Another value whenever items may have changed places. What only grows at its ends needs none. */
  order?: unknown;
  /** Drawn even when it is out of sight, since it has the focus. */
  keptIndex?: number;
  /** Told after each move what is in sight. */
  onScrolled?: (sight: { isAtEnd: boolean; firstIndex: number }) => void;
  className?: string;
  ref?: Ref<VirtualListHandle>;
}

/** A list of any length that draws only what can be seen. */
export function VirtualList<Item>(props: VirtualListProps<Item>) {
  const { label, items, keyOf, children, estimateHeight, isAnchoredToEnd, className, ref } = props;
  const { order, keptIndex = -1 } = props;
  const scroller = useRef<HTMLDivElement>(null);
  /** Until the person goes back: what grows at the end is followed a moment later. */
  const isAtEnd = useRef(true);
  const lastTop = useRef(0);
  const readers = useStableReaders(items, keyOf, estimateHeight, order);
  const tellSight = ({ range }: { range: { startIndex: number } | null }): void =>
    props.onScrolled?.({ isAtEnd: isAtEnd.current, firstIndex: range?.startIndex ?? 0 });
  // oxlint-disable-next-line react/incompatible-library -- nothing here is memoized
  const virtualizer = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    ...readers,
    overscan: 6,
    ...(keptIndex >= 0 && { rangeExtractor: (range) => withKeptIndex(range, keptIndex) }),
    ...(isAnchoredToEnd && {
      anchorTo: 'end',
      followOnAppend: true,
      scrollEndThreshold: endThreshold,
      initialOffset: Number.MAX_SAFE_INTEGER,
    }),
    onChange: tellSight,
  });

  // A smaller window must not hide the end from whoever was there.
  useEffect(() => {
    const frame = scroller.current;
    if (!isAnchoredToEnd || !frame) return undefined;
    let height = frame.clientHeight;
    const observer = new ResizeObserver(() => {
      if (frame.clientHeight < height && isAtEnd.current) virtualizer.scrollToEnd();
      height = frame.clientHeight;
    });
    observer.observe(frame);
    return () => observer.disconnect();
  }, [isAnchoredToEnd, virtualizer]);

  /** What opens at a click leaves it where it is, although the list follows its end. */
  const openDownwards = (clicked: Element): void => {
    const row = clicked.closest('[role=listitem]');
    if (!row) return;
    virtualizer.setOptions({ ...virtualizer.options, anchorTo: 'start' });
    // Hears of the next layout after the virtualizer.
    const observer = new ResizeObserver(() => {
      observer.disconnect();
      virtualizer.setOptions({ ...virtualizer.options, anchorTo: 'end' });
    });
    observer.observe(row);
  };

  useImperativeHandle(ref, () => ({
    scrollToIndex: (index) => virtualizer.scrollToIndex(index, { align: 'center' }),
    scrollToEnd: () => virtualizer.scrollToEnd(),
    scrollByPage(direction) {
      const { clientHeight = 0 } = scroller.current ?? {};
      scroller.current?.scrollBy(0, direction * clientHeight * 0.85);
    },
    revealIndex: (index) => virtualizer.scrollToIndex(index, { align: 'auto' }),
  }));

  return (
    <div
      ref={scroller}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        if (scrollHeight - scrollTop - clientHeight <= endThreshold) isAtEnd.current = true;
        else if (scrollTop < lastTop.current) isAtEnd.current = false;
        lastTop.current = scrollTop;
        tellSight(virtualizer);
      }}
      onClick={({ target }) => isAnchoredToEnd && openDownwards(target as Element)}
      className={classNames('overflow-y-auto [overflow-anchor:none]', className)}
    >
      <div
        role="list"
        aria-label={label}
        className="relative"
        style={{ height: virtualizer.getTotalSize() }}
      >
        {virtualizer.getVirtualItems().map(({ key, index, start }) => (
          <div
            key={key}
            ref={virtualizer.measureElement}
            data-index={index}
            role="listitem"
            aria-posinset={index + 1}
            aria-setsize={items.length}
            className="absolute inset-x-0 top-0"
            style={{ transform: `translateY(${start}px)` }}
          >
            {children(items[index]!, index)}
          </div>
        ))}
      </div>
    </div>
  );
}

function withKeptIndex(range: Range, keptIndex: number): number[] {
  const indexes = defaultRangeExtractor(range);
  if (indexes.includes(keptIndex)) return indexes;
  return keptIndex < range.startIndex ? [keptIndex, ...indexes] : [...indexes, keptIndex];
}

/** Other functions would make the virtualizer lay out all items again, with each change of a single one. */
function useStableReaders<Item>(
  items: readonly Item[],
  keyOf: (item: Item) => string,
  estimateHeight: (item: Item) => number,
  order: unknown,
) {
  const [latest] = useState(() => ({ items, keyOf, estimateHeight }));
  Object.assign(latest, { items, keyOf, estimateHeight });
  return useMemo(
    () => ({
      getItemKey: (index: number) => latest.keyOf(latest.items[index]!),
      estimateSize: (index: number) => latest.estimateHeight(latest.items[index]!),
    }),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- in another order, they have to be laid out again
    [latest, order],
  );
}
