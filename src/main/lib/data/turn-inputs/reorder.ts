interface Reorder {
  /** The queued items in their current order. */
  items: readonly { id: string; position: number; reorderable: boolean }[];
  /** The ids of the reorderable items, in the requested order. */
  inputIds: readonly string[];
  queueVersion: number;
  /** The queue version that the user saw. */
  expectedQueueVersion: number;
}

/**
 * Returns the new positions of the items that move, or undefined if the request is stale. Items that cannot be
 * reordered keep their positions.
 */
export function resolveTurnInputReorderUpdates(request: Reorder): Map<string, number> | undefined {
  const { items, inputIds } = request;
  const movable = items.filter(({ reorderable }) => reorderable);
  if (!isValidTurnInputReorder(movable, request)) return undefined;
  const wanted = movable.map(({ position }, index) => [inputIds[index]!, position] as const);
  return new Map(
    wanted.filter(
      ([id, position]) => movable.find((item) => item.id === id)?.position !== position,
    ),
  );
}

function isValidTurnInputReorder(movable: Reorder['items'], request: Reorder): boolean {
  const { inputIds, queueVersion, expectedQueueVersion } = request;
  const isSameSet =
    inputIds.length === movable.length && movable.every(({ id }) => inputIds.includes(id));
  return isSameSet && queueVersion === expectedQueueVersion;
}
