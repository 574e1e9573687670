interface Message {
  messageId: string;
}

interface Snapshot<Shown extends Message> {
  view: { projection: { messages: Shown[] } };
}

export interface TaskChange<Whole> {
  snapshot: Whole;
  /** The ids of all messages in their order. Then the snapshot has only those that are new or have changed. */
  messageIds?: readonly string[];
}

/** Returns the whole snapshot. `known` is the result for the previous change of the same view. */
export function mergeTaskChange<Shown extends Message, Whole extends Snapshot<Shown>>(
  known: Whole | undefined,
  { snapshot, messageIds }: TaskChange<Whole>,
): Whole {
  if (!messageIds) return snapshot;
  const { view } = snapshot;
  const messages = new Map(
    [known, snapshot]
      .flatMap((each) => each?.view.projection.messages ?? [])
      .map((message) => [message.messageId, message]),
  );
  const projection = {
    ...view.projection,
    messages: messageIds.flatMap((id) => messages.get(id) ?? []),
  };
  return { ...snapshot, view: { ...view, projection } };
}
