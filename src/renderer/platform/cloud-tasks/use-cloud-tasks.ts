import { useMemo, useSyncExternalStore } from 'react';
import type { CloudFeedInput, CloudFeedPage } from '#shared/cloud-tasks/directory.ts';
import type { CloudCapabilities } from '#shared/cloud-tasks/task-list.ts';
import { errorMessage } from '#shared/errors.ts';
import { usePageSession } from '../identity/page-context.ts';
import type { PageSession } from '../identity/page-session.ts';
import { createPageLogger } from '../logging/page-logger.ts';
import { readRpcErrorDetails } from '../rpc/error-classifiers.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';
import { buildRemoteTaskRows, type RemoteTaskRow } from './cloud-rows.ts';
import { type CloudTaskList, CloudTaskStore } from './cloud-task-store.ts';
import { useComputerTasks } from './computer-tasks.ts';
import { useIsDue } from './use-is-due.ts';

const log = createPageLogger('CloudSidebar');
const stores = new WeakMap<PageSession, CloudTaskStore>();

/** Returns what the signed-in user's windows know of tasks in the background. */
export function useCloudTaskStore(): CloudTaskStore {
  const session = usePageSession();
  const known = stores.get(session);
  if (known) return known;
  const { cloudTasks } = session.rpc;
  const store = new CloudTaskStore({
    followCapabilities: (handlers) => cloudTasks.contextChanges.subscribe(undefined, handlers),
    followHead: (handlers) => cloudTasks.directoryHead.subscribe(undefined, handlers),
    readPage: (request) => cloudSidebarFeed(cloudTasks, request),
  });
  stores.set(session, store);
  return store;
}

/** Reads a page of a section of the sidebar. */
async function cloudSidebarFeed(
  { sidebarFeed }: Pick<RpcApi['cloudTasks'], 'sidebarFeed'>,
  request: CloudFeedInput,
): Promise<CloudFeedPage> {
  const startedAt = performance.now();
  const measure = () => ({ ...request, durationMs: Math.round(performance.now() - startedAt) });
  log.info('Cloud sidebar page requested', request);
  try {
    const page = await sidebarFeed.query(request);
    const { items, hasMore } = page;
    log.info('Cloud sidebar page received', { ...measure(), count: items.length, hasMore });
    return page;
  } catch (error) {
    if (errorMessage(error) === 'SELECTIVE_MIGRATION_IN_PROGRESS') {
      log.info('Cloud sidebar page interrupted by local data migration', measure());
    } else {
      const { cloudErrorCode: errorCode = 'UNKNOWN' } = readRpcErrorDetails(error) ?? {};
      log.warn('Cloud sidebar page failed', { ...measure(), errorCode });
    }
    throw error;
  }
}

/**
 * Returns whether tasks can run in the background, and where. `value` is undefined until that is known, and `error` is
 * true if it cannot be found out.
 */
export function useCloudCapabilities() {
  const store = useCloudTaskStore();
  const value = useSyncExternalStore(store.subscribe, store.getCapabilities);
  const error = useSyncExternalStore(store.subscribe, store.hasFailed);
  return { value, error, refresh: () => store.retry() };
}

const noSubscription = () => () => {};

/** Returns the tasks that run or have run in the background, or undefined until they are known. */
export function useCloudTaskList(): CloudTaskList | undefined {
  const store = useCloudTaskStore();
  const isDue = useIsDue(store.getCapabilities() !== undefined);
  return useSyncExternalStore(isDue ? store.subscribe : noSubscription, store.getList);
}

/** Works like `useCloudCapabilities`, for the screens that the window opens with. */
export function useLateCloudCapabilities(): CloudCapabilities | undefined {
  const store = useCloudTaskStore();
  const isDue = useIsDue(store.getCapabilities() !== undefined);
  return useSyncExternalStore(isDue ? store.subscribe : noSubscription, store.getCapabilities);
}

/** Returns the tasks in the background and on other computers whose titles contain the query, for the search. */
export function useRemoteTaskSearchRows(query: string): readonly RemoteTaskRow[] {
  const list = useCloudTaskList();
  const computerTasks = useComputerTasks().tasks;
  return useMemo(() => {
    if (!list) return [];
    const { scope, tasks } = list;
    const remoteRows = computerTasks.flatMap((task) =>
      task.computer ? { ...task.computer, row: { scope, task } } : [],
    );
    const cloudRows = tasks.map((task) => ({ scope, task }));
    return buildRemoteTaskRows(remoteRows, query, cloudRows);
  }, [list, computerTasks, query]);
}
