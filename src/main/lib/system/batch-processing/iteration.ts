import { setImmediate } from 'node:timers/promises';

/** A sequence that is produced anew for each iteration, so that it needs no memory. */
export interface LazyCollection<Item> extends Iterable<Item> {
  readonly length: number;
  map<Result>(convert: (item: Item, index: number) => Result): LazyCollection<Result>;
  filter(matches: (item: Item, index: number) => boolean): LazyCollection<Item>;
  some(matches: (item: Item, index: number) => boolean): boolean;
}

/** `factory` starts an iteration. Without a `length`, reading it iterates over everything. */
export function lazyCollection<Item>(
  factory: () => Iterable<Item>,
  length?: number,
): LazyCollection<Item> {
  function* mapped<Result>(convert: (item: Item, index: number) => Result): Generator<Result> {
    let index = 0;
    for (const item of factory()) yield convert(item, index++);
  }
  function* filtered(matches: (item: Item, index: number) => boolean): Generator<Item> {
    let index = 0;
    for (const item of factory()) if (matches(item, index++)) yield item;
  }
  return {
    [Symbol.iterator]: () => factory()[Symbol.iterator](),
    get length() {
      return length ?? count(factory());
    },
    map: (convert) => lazyCollection(() => mapped(convert), length),
    filter: (matches) => lazyCollection(() => filtered(matches)),
    some: (matches) => !filtered(matches).next().done,
  };
}

function count(items: Iterable<unknown>): number {
  const iterator = items[Symbol.iterator]();
  let total = 0;
  while (!iterator.next().done) total += 1;
  return total;
}

/** How long the items of a batch may keep the process busy before others get their turn. */
const longestTurnMs = 12;

/** Yields the items, checks between them that the operation may go on, and lets other work run in between. */
export async function* iterateBatchWork<Item>(
  items: Iterable<Item> | AsyncIterable<Item>,
  assertCurrent: () => void,
): AsyncGenerator<Item, void> {
  assertCurrent();
  let since = performance.now();
  for await (const item of items) {
    if (performance.now() - since > longestTurnMs) {
      await setImmediate();
      since = performance.now();
    }
    assertCurrent();
    yield item;
  }
  assertCurrent();
}
