import { defaultRangeExtractor, useVirtualizer, type Range } from '@tanstack/react-virtual';
import {
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
  type ReactNode,
  type Ref,
  type RefObject,
} from 'react';
import { classNames } from './class-names.ts';

export interface VirtualListHandle {
  scrollToIndex(index: number): void;
  scrollToEnd(): void;
  /** Scrolls by one page, as Page Up and Page Down do. */
  scrollByPage(direction: 1 | -1): void;
  /** Scrolls just far enough to show the item. */
  revealIndex(index: number): void;
}

/** Within this many pixels of the bottom, the list counts as scrolled to the end. */
const endThreshold = 40;

/** Each frame can take as much memory as a page of its own, so only so many rows are kept for them. */
const maxRowsWithFrames = 4;

interface VirtualListProps<Item> {
  label: string;
  items: readonly Item[];
  keyOf: (item: Item) => string;
  children: (item: Item, index: number) => ReactNode;
  /** Returns an estimated height in pixels. Rows are measured once they are rendered. */
  estimateHeight: (item: Item) => number;
  /**
   * Anchors the list to its end, as a conversation needs: it opens there, follows new items while scrolled
   * there, and keeps its position when older items are prepended.
   */
  isAnchoredToEnd?: boolean;
  /** Change this value whenever items are reordered. A list that only grows at its ends needs none. */
  order?: unknown;
  /** The index of the focused item, which stays rendered while it is out of view. */
  keptIndex?: number;
  /** Called after each scroll with the visible position. */
  onScrolled?: (sight: { isAtEnd: boolean; firstIndex: number }) => void;
  className?: string;
  ref?: Ref<VirtualListHandle>;
}

/** Renders a list of any length by mounting only the visible rows. */
export function VirtualList<Item>(props: VirtualListProps<Item>) {
  const { label, items, keyOf, children, estimateHeight, isAnchoredToEnd, className, ref } = props;
  const { order, keptIndex = -1 } = props;
  const scroller = useRef<HTMLDivElement>(null);
  /** This stays true until the user scrolls up, even while the list is catching up with new content. */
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
    rangeExtractor: (range) => {
      const keys = findRowsWithFrames(scroller.current);
      const framed = keys.map((key) => items.findIndex((item) => keyOf(item) === key));
      return withKeptIndexes(range, [keptIndex, ...framed]);
    },
    ...(isAnchoredToEnd && {
      anchorTo: 'end',
      followOnAppend: true,
      scrollEndThreshold: endThreshold,
      initialOffset: Number.MAX_SAFE_INTEGER,
    }),
    onChange: tellSight,
  });

  // The default leaves out rows that grow while the user scrolls up, as when their pictures load. The text would jump.
  virtualizer.shouldAdjustScrollPositionOnItemSizeChange = ({ key, start, end }, _delta, list) => {
    const top = list.scrollOffset ?? 0;
    return list.itemSizeCache.has(key) ? end <= top : start < top;
  };

  const openDownwards = useEndAnchor(virtualizer, scroller, { isAnchoredToEnd, isAtEnd });

  useImperativeHandle(ref, () => createHandle(virtualizer, scroller));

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
            data-key={key}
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

type ListVirtualizer = ReturnType<typeof useVirtualizer<HTMLDivElement, Element>>;

function createHandle(
  virtualizer: ListVirtualizer,
  scroller: RefObject<HTMLDivElement | null>,
): VirtualListHandle {
  return {
    scrollToIndex: (index) => virtualizer.scrollToIndex(index, { align: 'center' }),
    scrollToEnd: () => virtualizer.scrollToEnd(),
    scrollByPage(direction) {
      const { clientHeight = 0 } = scroller.current ?? {};
      scroller.current?.scrollBy(0, direction * clientHeight * 0.85);
    },
    revealIndex: (index) => virtualizer.scrollToIndex(index, { align: 'auto' }),
  };
}

/** Keeps the end in view when the window shrinks. Returns a function to call when the user has clicked an element. */
function useEndAnchor(
  virtualizer: ListVirtualizer,
  scroller: RefObject<HTMLDivElement | null>,
  { isAnchoredToEnd = false, isAtEnd }: { isAnchoredToEnd?: boolean; isAtEnd: RefObject<boolean> },
): (clicked: Element) => void {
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
  }, [isAnchoredToEnd, isAtEnd, scroller, virtualizer]);

  /** Keeps an element in place when a click expands it, even though the list follows its end. */
  return (clicked) => {
    const row = clicked.closest('[role=listitem]');
    if (!row) return;
    virtualizer.setOptions({ ...virtualizer.options, anchorTo: 'start' });
    // This observer fires after the virtualizer's, on the next layout.
    const observer = new ResizeObserver(() => {
      observer.disconnect();
      virtualizer.setOptions({ ...virtualizer.options, anchorTo: 'end' });
    });
    observer.observe(row);
  };
}

/**
 * Returns the keys of the last rows that contain a frame. A frame that is taken out of the document loses what the user
 * has done in it, so these rows stay rendered while they are out of view.
 */
function findRowsWithFrames(list: HTMLElement | null): (string | undefined)[] {
  const keys = Array.from(
    list?.querySelectorAll('iframe') ?? [],
    (frame) => frame.closest<HTMLElement>('[role=listitem]')?.dataset.key,
  );
  return [...new Set(keys)].slice(-maxRowsWithFrames);
}

/** The indexes are in order, because React would otherwise move rows, and a moved frame loads again. */
function withKeptIndexes(range: Range, kept: readonly number[]): number[] {
  const indexes = defaultRangeExtractor(range);
  const others = kept.filter((index) => index >= 0 && !indexes.includes(index));
  return others.length === 0 ? indexes : [...indexes, ...others].toSorted((a, b) => a - b);
}

/** Returns stable callbacks, because new ones would make the virtualizer measure all items on every change. */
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
