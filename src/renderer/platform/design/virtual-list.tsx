import { useVirtualizer } from '@tanstack/react-virtual';
import { useImperativeHandle, useRef, type ReactNode, type Ref } from 'react';
import { classNames } from './class-names.ts';

export interface VirtualListHandle {
  scrollToIndex(index: number): void;
  scrollToEnd(): void;
}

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
  /** Told after each move whether the end of the list is in sight. */
  onScrolled?: (isAtEnd: boolean) => void;
  className?: string;
  ref?: Ref<VirtualListHandle>;
}

/** A list of any length that draws only what can be seen. */
export function VirtualList<Item>(props: VirtualListProps<Item>) {
  const { label, items, keyOf, children, estimateHeight, isAnchoredToEnd, className, ref } = props;
  const scroller = useRef<HTMLDivElement>(null);
  // oxlint-disable-next-line react/incompatible-library -- nothing here is memoized
  const virtualizer = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    estimateSize: (index) => estimateHeight(items[index]!),
    getItemKey: (index) => keyOf(items[index]!),
    overscan: 6,
    ...(isAnchoredToEnd && {
      anchorTo: 'end',
      followOnAppend: true,
      initialOffset: Number.MAX_SAFE_INTEGER,
    }),
    onChange: (instance) => props.onScrolled?.(instance.isAtEnd()),
  });

  useImperativeHandle(ref, () => ({
    scrollToIndex: (index) => virtualizer.scrollToIndex(index, { align: 'center' }),
    scrollToEnd: () => virtualizer.scrollToEnd(),
  }));

  return (
    <div ref={scroller} className={classNames('overflow-y-auto [overflow-anchor:none]', className)}>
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
