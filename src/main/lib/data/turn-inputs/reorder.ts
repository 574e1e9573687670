interface Reorder {
  /** What waits, in order. */
  items: readonly { id: string; position: number; reorderable: boolean }[];
  /** The items that can be moved, as the user wants them. */
  inputIds: readonly string[];
  queueVersion: number;
  /** Of the queue that the user saw. */
  expectedQueueVersion: number;
}

/**
 * The new positions of those that move, or undefined when the queue is no longer the one that was put in order.
 * The places stay where they are, between the items that cannot move; only who stands on them changes.
 */
export function resolveTurnInputReorderUpdates(request: Reorder): Map<string, number> | undefined {
  const { items, inputIds, queueVersion, expectedQueueVersion } = request;
  const movable = items.filter(({ reorderable }) => reorderable);
  const isSameSet =
    inputIds.length === movable.length &&
    new Set(inputIds).size === movable.length &&
    movable.every(({ id }) => inputIds.includes(id));
  if (!isSameSet || queueVersion !== expectedQueueVersion) return undefined;
  const wanted = movable.map(({ position }, index) => [inputIds[index]!, position] as const);
  return new Map(
    wanted.filter(
      ([id, position]) => movable.find((item) => item.id === id)?.position !== position,
    ),
  );
}
