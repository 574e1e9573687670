import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { absentOrTrue } from '#main/lib/config/gates/value-rules.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type AsyncDispose, DisposableStore } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getDeviceGateway } from '../gateway/current-gateway.ts';
import { isAcpHostAcceptingConnections, onRemoteAccessChanged } from '../gateway/remote-access.ts';
import { MetadataClient } from './metadata-client.ts';
import { deriveMetadataScope, metadataScopeKey } from './metadata-scope.ts';
import { DesktopMetadataSyncRepository } from './sync-repository.ts';
import { DesktopMetadataSyncService } from './sync-service.ts';

const log = createCategoryLogger('MetadataSync');

/** Lets the service switch the sync off. */
const metadataSyncGate = defineGate({
  key: 'desktop-metadata-sync.enabled',
  defaultValue: true,
  rule: absentOrTrue,
});

export interface MetadataSync {
  repository: DesktopMetadataSyncRepository;
  service: DesktopMetadataSyncService;
  client: MetadataClient;
}

/** Fires when the sync has started or ended. */
export const metadataSyncChanged = new Emitter((error) =>
  log.error('A listener of the sync failed', { error }),
);

let current: (MetadataSync & { ending: DisposableStore }) | undefined;

/** Returns the running sync, or undefined while remote access is off. */
export function findMetadataSync(): MetadataSync | undefined {
  return current;
}

/** Shares the tasks and projects of whoever is signed in with their other computers, while remote access is on. */
export function startMetadataSync(): AsyncDispose {
  const changes = new KeyedMutex<'sync'>();
  const apply = (scope: LocalIdentityScope | undefined): Promise<void> =>
    changes.run('sync', async () => {
      const wanted = scope && findWantedScope(scope);
      const isSame = wanted && current?.repository.scopeKey === metadataScopeKey(wanted);
      if (isSame && current?.repository.scope.authorizationId === wanted.authorizationId) return;
      if (!current && !wanted) return;
      const previous = current;
      current = undefined;
      try {
        await previous?.ending.dispose();
        current = wanted && scope && createSync(scope, wanted);
      } finally {
        metadataSyncChanged.emit();
      }
    });
  return followIdentity({
    accounts: getAuthManagerV2(),
    async activate(scope, ending) {
      const applyChange = (): void =>
        void apply(scope).catch((error: unknown) =>
          log.warn('Failed to apply a change of the sync', { error: errorMessage(error) }),
        );
      ending.add(() => apply(undefined));
      ending.add(onRemoteAccessChanged(applyChange));
      ending.add(metadataSyncGate.onChange(applyChange));
      // Another app mode has other tasks.
      ending.add(AppProfile.onRuntimeChange(applyChange));
      await apply(scope);
    },
    onResumed: () => current?.service.retryPending(),
    log,
  });
}

function findWantedScope(scope: LocalIdentityScope) {
  const isOn = runWithChatIdentityScope(
    scope,
    () => isAcpHostAcceptingConnections() && metadataSyncGate.get(),
  );
  return isOn ? deriveMetadataScope(getAuthManagerV2()) : undefined;
}

function createSync(
  identity: LocalIdentityScope,
  scope: NonNullable<ReturnType<typeof findWantedScope>>,
): NonNullable<typeof current> {
  const gateway = getDeviceGateway();
  const client = new MetadataClient();
  const repository = new DesktopMetadataSyncRepository({
    scope,
    onQueued: () => service.wake(),
    onCaptureFailed(error) {
      log.error('Failed to record a change', { error: errorMessage(error) });
      service.recheck();
    },
  });
  const runAsUser = <Result>(work: () => Result): Result =>
    runWithChatIdentityScope(identity, work);
  const service = new DesktopMetadataSyncService({
    repository,
    client: {
      report: (...request) => runAsUser(() => client.report(...request)),
      listRecords: (...request) => runAsUser(() => client.listRecords(...request)),
    },
    canRun: () => gateway.isGatewayConnected(),
    onError: (code, details) => log.warn('Failed to sync tasks and projects', { code, ...details }),
  });
  const ending = new DisposableStore();
  repository.register();
  repository.recheckScope();
  ending.add(repository.startCapture());
  ending.add(() => service.dispose());
  // The directory accepts only what a connected computer reports.
  ending.add(
    gateway.onGatewayEvent((event) => {
      if (event.kind === 'registered') service.retryPending();
    }),
  );
  service.wake();
  return { repository, service, client, ending };
}
