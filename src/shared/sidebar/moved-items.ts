/**
 * Returns the fewest ids whose removal leaves the others in their previous relative order. New ids count as
 * moved.
 */
export function movedLocalSidebarItems(
  before: readonly string[],
  after: readonly string[],
): Set<string> {
  const positions = new Map(before.map((id, index) => [id, index]));
  const known = after.flatMap((id) => {
    const position = positions.get(id);
    return position === undefined ? [] : { id, position };
  });
  const unmoved = new Set(longestIncreasing(known).map(({ id }) => id));
  return new Set(after.filter((id) => !unmoved.has(id)));
}

interface Item {
  id: string;
  position: number;
}

interface Chain extends Item {
  previous: Chain | undefined;
}

function longestIncreasing(items: readonly Item[]): Item[] {
  // For each length, this holds the subsequence that ends at the lowest position, which is the easiest to extend.
  const best: Chain[] = [];
  for (const item of items) {
    let low = 0;
    let high = best.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (best[middle]!.position < item.position) low = middle + 1;
      else high = middle;
    }
    best[low] = { ...item, previous: best[low - 1] };
  }
  const chain: Item[] = [];
  for (let link = best.at(-1); link; link = link.previous) chain.push(link);
  return chain;
}
