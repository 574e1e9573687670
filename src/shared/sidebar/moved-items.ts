/**
 * What was moved between two orders of a list: the fewest ids without which the others stand as they did. New
 * ones count as moved.
 */
export function movedLocalSidebarItems(
  before: readonly string[],
  after: readonly string[],
): Set<string> {
  const places = new Map(before.map((id, index) => [id, index]));
  const known = after.flatMap((id) => {
    const place = places.get(id);
    return place === undefined ? [] : { id, place };
  });
  const unmoved = new Set(longestRising(known).map(({ id }) => id));
  return new Set(after.filter((id) => !unmoved.has(id)));
}

interface Placed {
  id: string;
  place: number;
}

interface Chain extends Placed {
  previous: Chain | undefined;
}

function longestRising(items: readonly Placed[]): Placed[] {
  // At each length, the chain that ends at the lowest place: the next item fits behind it most easily.
  const best: Chain[] = [];
  for (const item of items) {
    let low = 0;
    let high = best.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (best[middle]!.place < item.place) low = middle + 1;
      else high = middle;
    }
    best[low] = { ...item, previous: best[low - 1] };
  }
  const chain: Placed[] = [];
  for (let link = best.at(-1); link; link = link.previous) chain.push(link);
  return chain;
}
