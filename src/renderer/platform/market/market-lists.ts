interface MarketList<Item extends { id: string } = { id: string }> {
  id: string;
  items: readonly Item[];
}

type ItemOf<List extends MarketList> = List['items'][number];

/** Merges two lists of markets. Fields of `next` replace those of `first`; the items of both are kept. */
export function mergeMarketLists<List extends MarketList>(
  first: readonly List[],
  next: readonly List[],
): List[] {
  const merged = new Map(
    first.map((market) => [market.id, { ...market, items: [...market.items] }]),
  );
  for (const market of next) {
    const present = merged.get(market.id)?.items ?? [];
    const items = [...present, ...withoutIds(market.items, present)];
    merged.set(market.id, { ...merged.get(market.id), ...market, items });
  }
  return [...merged.values()];
}

/**
 * Puts the priority markets first and adds the items of the same market that only `base` has. Items in
 * `excluded` are dropped from `base`.
 */
export function mergePriorityMarketLists<List extends MarketList>(
  base: readonly List[],
  priority: readonly List[],
  excluded: readonly MarketList[],
): List[] {
  const remaining = base.flatMap((market) => {
    const dropped = excluded.find(({ id }) => id === market.id)?.items ?? [];
    const items = withoutIds(market.items, dropped);
    return items.length > 0 ? [{ ...market, items }] : [];
  });
  const first = priority.map((market) => {
    const more = remaining.find(({ id }) => id === market.id)?.items ?? [];
    return { ...market, items: [...market.items, ...withoutIds(more, market.items)] };
  });
  return [...first, ...remaining.filter(({ id }) => priority.every((market) => market.id !== id))];
}

function withoutIds<List extends MarketList>(
  items: readonly ItemOf<List>[],
  others: readonly { id: string }[],
): ItemOf<List>[] {
  const ids = new Set(others.map(({ id }) => id));
  return items.filter(({ id }) => !ids.has(id));
}
