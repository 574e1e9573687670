import { setImmediate } from 'node:timers/promises';
import { onConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { onSidebarPinnedChanged } from '#main/lib/data/sidebar/pinned-changes.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DeviceGateway } from '../gateway/device-gateway.ts';
import type { LocalSessionHost } from './session-host.ts';

/** A turn changes its task several times in a moment. */
const joinChangesMs = 100;
const retryMs = 30_000;
const pageSize = 100;
/** Phones find older tasks by searching. */
const maxPublished = 1000;

interface Deps {
  host: Pick<LocalSessionHost, 'listSessions' | 'readSessions'>;
  gateway: Pick<DeviceGateway, 'publishSessionRecords' | 'onGatewayEvent' | 'isGatewayConnected'>;
  runtimeId: string;
  /** Runs work as the user whose tasks these are. */
  runInScope: <Result>(work: () => Result) => Result;
  log: CategoryLogger;
}

/** Keeps the list of tasks up to date that the gateway shows to phones, until disposed. */
export function publishSessionRecords({
  host,
  gateway,
  runtimeId,
  runInScope,
  log,
}: Deps): Dispose {
  const changed = new Set<string>();
  let timer: NodeJS.Timeout | undefined;
  let retry: NodeJS.Timeout | undefined;
  let isDisposed = false;
  /** Records are sent in the order of their changes. */
  let sending = Promise.resolve();

  const send = (work: () => Promise<void>): void => {
    sending = sending.then(async () => {
      if (isDisposed || !gateway.isGatewayConnected()) return;
      try {
        await runInScope(work);
      } catch (error) {
        log.info('Failed to publish the tasks', { error: errorMessage(error) });
        if (isDisposed) return;
        // What has changed is not known any more.
        clearTimeout(retry);
        retry = setTimeout(() => send(sendAll), retryMs);
      }
    });
  };
  const sendAll = async (): Promise<void> => {
    const records = [];
    let pageToken: string | undefined;
    do {
      const context = { requestId: 'records', runtimeId };
      const page = await host.listSessions({
        context,
        pageSize,
        ...(pageToken !== undefined && { pageToken }),
      });
      records.push(...page.sessions.map((session) => ({ ...session })));
      pageToken = page.nextPageToken;
      await setImmediate();
    } while (pageToken !== undefined && records.length < maxPublished);
    await gateway.publishSessionRecords({ records, isComplete: true });
  };
  const sendChanges = async (): Promise<void> => {
    const ids = [...changed];
    changed.clear();
    const records = host.readSessions(ids).map((session) => ({ ...session }));
    const known = new Set(records.map(({ sessionId }) => sessionId));
    await gateway.publishSessionRecords({ records, removed: ids.filter((id) => !known.has(id)) });
  };
  const note = (ids: readonly string[]): void => {
    for (const id of ids) changed.add(id);
    timer ??= setTimeout(() => {
      timer = undefined;
      send(sendChanges);
    }, joinChangesMs);
  };

  const stopListening = [
    gateway.onGatewayEvent((event) => {
      if (event.kind === 'registered') send(sendAll);
    }),
    onConversationChanged(({ chatId }) => note([chatId])),
    onSidebarPinnedChanged(({ taskIds }) => note(taskIds)),
  ];
  send(sendAll);
  return () => {
    isDisposed = true;
    clearTimeout(timer);
    clearTimeout(retry);
    disposeAll(stopListening);
  };
}
