/** "manual" follows the stored order, and sorts the remaining items by activity. */
export type TaskSortMode = 'manual' | 'recency' | 'created' | 'name';

/** The fields of a task or project that determine its position in a section. */
export interface SectionItem {
  id: string;
  name: string | null;
  createdAt: Date;
  activityAt: Date;
}

/** A drop position: at one end of a section, or next to another row. */
export type DropPosition =
  | { edge: 'start' | 'end' }
  | { edge: 'before' | 'after'; anchorId: string };

export function sortSidebarTaskItems<Item extends SectionItem>(
  items: readonly Item[],
  mode: TaskSortMode,
): Item[] {
  const byId = (a: Item, b: Item): number => (a.id < b.id ? -1 : 1);
  const byActivity = (a: Item, b: Item): number => +b.activityAt - +a.activityAt || byId(a, b);
  if (mode === 'created') {
    return items.toSorted((a, b) => +b.createdAt - +a.createdAt || byId(a, b));
  }
  if (mode !== 'name') return items.toSorted(byActivity);
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  return items.toSorted((a, b) => compare(a.name ?? '', b.name ?? '') || byActivity(a, b));
}

/** Returns a section's items in display order. */
export function materializeSidebarTaskOrder<Item extends SectionItem>(
  items: readonly Item[],
  mode: TaskSortMode,
  persistedOrder: readonly string[],
): Item[] {
  const sorted = sortSidebarTaskItems(items, mode);
  if (mode !== 'manual') return sorted;
  const unplaced = new Map(sorted.map((item) => [item.id, item]));
  const placed = persistedOrder.flatMap((id) => {
    const item = unplaced.get(id);
    unplaced.delete(id);
    return item ?? [];
  });
  return [...placed, ...unplaced.values()];
}

export interface TaskOrderMove {
  /** The visible items of the section. */
  items: readonly SectionItem[];
  mode: TaskSortMode;
  persistedOrder: readonly string[];
  taskId: string;
  target: DropPosition;
  /** Stores the order down to the task even if the move changes nothing. */
  forcePersist?: boolean;
}

/**
 * Moves a task within its section. Only the top of the order is stored, so the items below keep following their
 * activity.
 */
export function moveSidebarTaskOrder(move: TaskOrderMove): {
  changed: boolean;
  orderedTaskIds: string[];
  persistedOrder: string[];
} {
  const { items, mode, persistedOrder, taskId, target, forcePersist } = move;
  const shownIds = materializeSidebarTaskOrder(items, mode, persistedOrder).map(({ id }) => id);
  const from = shownIds.indexOf(taskId);
  const moved = from === -1 ? undefined : insertAtTarget(shownIds, taskId, target);
  const to = moved?.indexOf(taskId) ?? -1;
  if (!moved || (to === from && !forcePersist)) {
    return { changed: false, orderedTaskIds: shownIds, persistedOrder: [...persistedOrder] };
  }
  const shown = new Set(shownIds);
  const placedCount = new Set(persistedOrder.filter((id) => shown.has(id))).size;
  const placed = moved.slice(0, Math.max(placedCount, from + 1, to + 1));
  return {
    changed: true,
    orderedTaskIds: moved,
    persistedOrder: mergeDormantSlots(persistedOrder, placed, shown),
  };
}

/** Returns undefined if the anchor is not in the list. */
function insertAtTarget(
  ids: readonly string[],
  taskId: string,
  target: DropPosition,
): string[] | undefined {
  const others = ids.filter((id) => id !== taskId);
  if (!('anchorId' in target)) {
    return target.edge === 'start' ? [taskId, ...others] : [...others, taskId];
  }
  const anchor = others.indexOf(target.anchorId);
  if (anchor === -1) return undefined;
  return others.toSpliced(target.edge === 'after' ? anchor + 1 : anchor, 0, taskId);
}

/** Writes the visible ids back into the stored order in their new sequence. Hidden ids keep their slots. */
export function mergeDormantSlots(
  persistedOrder: readonly string[],
  orderedIds: readonly string[],
  visibleIds: ReadonlySet<string>,
): string[] {
  const next = orderedIds.values();
  const merged = persistedOrder.flatMap((id) =>
    visibleIds.has(id) ? (next.next().value ?? []) : id,
  );
  return [...merged, ...next];
}
