import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { onSidebarChanged } from '#main/lib/data/sidebar/sidebar-changes.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { METADATA_STREAM } from '#shared/device-sync/metadata-api.ts';
import { SIDEBAR_ORDER_CHANGED, SIDEBAR_SORT_CHANGED } from '#shared/device-sync/sidebar-order.ts';
import { errorMessage } from '#shared/errors.ts';
import { getDeviceGateway } from '../../gateway/current-gateway.ts';
import { onGatewaySyncEvent } from '../../gateway/push-dispatch.ts';
import { findMetadataSync, type MetadataSync, metadataSyncChanged } from '../metadata-sync.ts';

const log = createCategoryLogger('SidebarOrder');
/** A drag is often followed by another. */
const joinChangesMs = 500;

/** Shares the sort modes and the manual order of the sidebar with the user's other computers, while these share their tasks. */
export function followSidebarOrder(): Dispose {
  let stop: Dispose = () => {};
  const apply = (): void => {
    stop();
    const sync = findMetadataSync();
    stop = sync ? followOrderOf(sync) : () => {};
  };
  const unfollow = metadataSyncChanged.on(apply);
  apply();
  return () => {
    unfollow();
    stop();
  };
}

function followOrderOf({ client, repository }: MetadataSync): Dispose {
  const { scope } = getAuthManagerV2().getLocalIdentityStatus();
  if (!scope) return () => {};
  const gateway = getDeviceGateway();
  const { scopeKey } = repository;
  let running = Promise.resolve();
  let timer: NodeJS.Timeout | undefined;
  let isStopped = false;
  /** The revision of the shared order. It is unknown after a lost connection. */
  let latestRevision: number | undefined;
  let isSortCurrent = false;

  const run = async (): Promise<void> => {
    // The next connection brings both together again.
    if (isStopped || !gateway.isGatewayConnected()) return;
    try {
      const { syncSidebarOrder, syncSidebarSort } = await import('./shared-order.ts');
      const options = { client, scopeKey };
      const revision = await runWithChatIdentityScope(scope, () =>
        syncSidebarOrder(options, latestRevision),
      );
      // A later one may have been pushed meanwhile.
      if (revision !== undefined) latestRevision = Math.max(revision, latestRevision ?? 0);
      const wasCurrent = isSortCurrent;
      isSortCurrent = true;
      await runWithChatIdentityScope(scope, () => syncSidebarSort(options, wasCurrent));
    } catch (error) {
      isSortCurrent = false;
      log.warn('Failed to share the order of the sidebar', { error: errorMessage(error) });
    }
  };
  const schedule = (): void => {
    timer ??= setTimeout(() => {
      timer = undefined;
      running = running.then(run);
    }, joinChangesMs).unref();
  };
  const stops = [
    onSidebarChanged((part) => {
      if (part === 'layout') schedule();
    }),
    onGatewaySyncEvent(METADATA_STREAM, {
      listener({ eventType, eventKey }) {
        if (eventType === SIDEBAR_ORDER_CHANGED) latestRevision = Number(eventKey);
        else if (eventType === SIDEBAR_SORT_CHANGED) isSortCurrent = false;
        else return;
        schedule();
      },
    }),
    gateway.onGatewayEvent(({ kind }) => {
      if (kind !== 'registered') return;
      latestRevision = undefined;
      isSortCurrent = false;
      schedule();
    }),
  ];
  schedule();
  return () => {
    isStopped = true;
    clearTimeout(timer);
    disposeAll(stops);
  };
}
