import { isDeepStrictEqual } from 'node:util';
import type { Dispose } from '#shared/async/disposable.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { TaskChange } from '#shared/cloud-tasks/task-changes.ts';
import type { CloudSessionSnapshot } from '../provider/cloud-session-provider.ts';
import type { CloudTaskChange } from '../provider/session-registry.ts';
import type { CloudViewMessage } from '../records/project-records.ts';

interface SentChange extends TaskChange<CloudSessionSnapshot> {
  subscriptionId: string;
  taskId: string;
}

/**
 * Returns the changes of one view. Each has only the messages that the reader does not have. Of several changes that were not
 * read yet, only the last one comes, so that a slow window does not fall behind.
 */
export function readTaskChanges(
  on: (listener: (change: CloudTaskChange) => void) => Dispose,
  signal?: AbortSignal,
): AsyncGenerator<SentChange, void> {
  let unread: CloudTaskChange | undefined;
  let known: ReadonlyMap<string, CloudViewMessage> = new Map();
  const news = eventStream<void>(
    (listener) =>
      on((change) => {
        const isWaiting = unread !== undefined;
        unread = change;
        if (!isWaiting) listener();
      }),
    signal,
  );
  async function* read(): AsyncGenerator<SentChange, void> {
    for await (const _change of news) {
      const { subscriptionId, taskId, snapshot }: CloudTaskChange = unread!;
      unread = undefined;
      const { view } = snapshot;
      const { messages } = view.projection;
      const before = known;
      known = new Map(messages.map((message) => [message.messageId, message]));
      const changed = messages.filter(
        (message) => !isDeepStrictEqual(message, before.get(message.messageId)),
      );
      yield {
        subscriptionId,
        taskId,
        messageIds: [...known.keys()],
        snapshot: {
          ...snapshot,
          view: { ...view, projection: { ...view.projection, messages: changed } },
        },
      };
    }
  }
  return read();
}
