import { isDeepStrictEqual } from 'node:util';
import type { SidebarOrder } from '#shared/device-sync/sidebar-order.ts';

/**
 * Applies to the shared order what was moved, added and removed here since the last agreement. So what was moved on another
 * computer in the meantime stays where it is.
 */
export function mergeOrders(
  agreed: SidebarOrder,
  local: SidebarOrder,
  shared: SidebarOrder,
): SidebarOrder {
  const merged: SidebarOrder = {};
  for (const key of new Set([...Object.keys(shared), ...Object.keys(local)])) {
    const list = mergeLists(agreed[key] ?? [], local[key] ?? [], shared[key] ?? []);
    if (list.length > 0) merged[key] = list;
  }
  return merged;
}

function mergeLists(
  before: readonly string[],
  ours: readonly string[],
  theirs: readonly string[],
): string[] {
  if (isDeepStrictEqual(ours, before)) return [...theirs];
  // Two lists that never had anything in common are joined.
  if (before.length === 0) return [...new Set([...theirs, ...ours])];
  const [known, ourIds, theirIds] = [before, ours, theirs].map((ids) => new Set(ids)) as [
    Set<string>,
    Set<string>,
    Set<string>,
  ];
  const isRemoved = (id: string): boolean => known.has(id) && !(ourIds.has(id) && theirIds.has(id));
  const unmoved = findUnmoved(before, ours);
  const isPlacedHere = (id: string): boolean =>
    ourIds.has(id) && !unmoved.has(id) && (known.has(id) || !theirIds.has(id));
  const others = theirs.filter((id) => !isRemoved(id) && !isPlacedHere(id));
  // What was placed here follows the same entry as here.
  const followers = new Map<string | undefined, string[]>([[undefined, []]]);
  for (const id of others) followers.set(id, []);
  let anchor: string | undefined;
  for (const id of ours) {
    if (followers.has(id)) anchor = id;
    else if (!isRemoved(id)) followers.get(anchor)!.push(id);
  }
  return [undefined, ...others].flatMap((id) => [
    ...(id === undefined ? [] : [id]),
    ...followers.get(id)!,
  ]);
}

/** Returns the largest set of ids that are still in the same order. The others are those that were moved. */
function findUnmoved(before: readonly string[], now: readonly string[]): Set<string> {
  const places = new Map(before.map((id, place) => [id, place]));
  /** The last id of the best sequence of each length. */
  const ends: string[] = [];
  const previous = new Map<string, string | undefined>();
  for (const id of now) {
    const place = places.get(id);
    if (place === undefined) continue;
    let low = 0;
    for (let high = ends.length; low < high;) {
      const middle = (low + high) >> 1;
      if (places.get(ends[middle]!)! < place) low = middle + 1;
      else high = middle;
    }
    previous.set(id, ends[low - 1]);
    ends[low] = id;
  }
  const unmoved = new Set<string>();
  for (let id = ends.at(-1); id !== undefined; id = previous.get(id)) unmoved.add(id);
  return unmoved;
}
