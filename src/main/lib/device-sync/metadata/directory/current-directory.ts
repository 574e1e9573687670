import { otherDeviceTasks } from '#main/lib/desktop-presence/tray/other-device-tasks.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { DirectoryContext } from '#shared/device-sync/directory.ts';
import { METADATA_STREAM } from '#shared/device-sync/metadata-api.ts';
import { SIDEBAR_ORDER_CHANGED, SIDEBAR_SORT_CHANGED } from '#shared/device-sync/sidebar-order.ts';
import { CodedError } from '#shared/errors.ts';
import { getDeviceGateway, getDeviceManagement } from '../../gateway/current-gateway.ts';
import { onRemoteTaskDeviceChanged } from '../../gateway/device-changes.ts';
import { onGatewaySyncEvent } from '../../gateway/push-dispatch.ts';
import { findMetadataSync, type MetadataSync, metadataSyncChanged } from '../metadata-sync.ts';
import { DesktopMetadataDirectoryCacheRepository } from './directory-cache.ts';
import { DesktopMetadataDirectoryService } from './directory-service.ts';

let current: { sync: MetadataSync; directory: DesktopMetadataDirectoryService } | undefined;
let unfollow: Dispose | undefined;

/** Returns the directory of the signed-in user, or undefined while their computers do not share their tasks. */
function findDirectory(): DesktopMetadataDirectoryService | undefined {
  const sync = findMetadataSync();
  if (current?.sync === sync) return current?.directory;
  // The next user must not see these names, even if no window is open.
  otherDeviceTasks.set([]);
  unfollow ??= metadataSyncChanged.on(() => void findDirectory());
  current = sync && { sync, directory: createDirectory(sync) };
  return current?.directory;
}

function createDirectory({ client, repository }: MetadataSync): DesktopMetadataDirectoryService {
  const { deviceId, namespace } = repository.scope;
  const directory = new DesktopMetadataDirectoryService({
    client,
    deviceId,
    namespace,
    listDevices: () => getDeviceManagement().list(),
    cache: new DesktopMetadataDirectoryCacheRepository(repository.scopeKey),
    onNewestRead(tasks) {
      if (findDirectory() === directory) otherDeviceTasks.set(tasks);
    },
    log: createCategoryLogger('MetadataDirectory'),
  });
  return directory;
}

/** Returns the directory that the page knows. Throws if it is no longer current. */
export function requireDirectory(contextId: string): DesktopMetadataDirectoryService {
  const directory = findDirectory();
  if (directory?.contextId !== contextId) throw new CodedError('METADATA_DIRECTORY_STALE');
  return directory;
}

/** Yields the user's other computers, and again whenever these or their entries have changed. */
export async function* followDirectory(
  signal: AbortSignal | undefined,
): AsyncGenerator<DirectoryContext, void> {
  const changes = eventStream<void>(onDirectoryChanged, signal);
  do {
    const directory = findDirectory();
    const computers = (await directory?.listComputers()) ?? [];
    yield { contextId: directory?.contextId ?? null, computers };
  } while (!(await changes.next()).done);
}

function onDirectoryChanged(listener: () => void): Dispose {
  const note = (kind: 'all' | 'entries') => (): void => {
    current?.directory.changed(kind);
    listener();
  };
  const stops = [
    metadataSyncChanged.on(listener),
    onGatewaySyncEvent(METADATA_STREAM, {
      listener({ eventType }) {
        const isArrangement = [SIDEBAR_ORDER_CHANGED, SIDEBAR_SORT_CHANGED].includes(eventType);
        if (!isArrangement) note('entries')();
      },
    }),
    onRemoteTaskDeviceChanged(note('all')),
    // What was pushed meanwhile is lost.
    getDeviceGateway().onGatewayEvent(({ kind }) => {
      if (kind === 'registered') note('all')();
    }),
  ];
  return () => disposeAll(stops);
}
