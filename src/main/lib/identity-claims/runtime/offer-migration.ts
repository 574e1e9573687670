import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { createSelectiveDurability } from '#main/lib/system/identity-startup/durability.ts';
import { assertSelectiveSourceExclusive } from '#main/lib/system/identity-startup/instance-lock.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { type AsyncDispose, DisposableStore } from '#shared/async/disposable.ts';
import type { SelectiveBlockingTask } from '#shared/data-import/selective-requests.ts';
import { SELECTIVE_MIGRATION_CHANGED_CHANNEL } from '#shared/desktop-api/channels.ts';
import { errorMessage } from '#shared/errors.ts';
import { SelectiveEnvironmentStore } from '#main/lib/selective-migration/environment-store.ts';
import { SelectiveMigrationInitializationError } from '#main/lib/selective-migration/initialization-diagnostic.ts';
import { assertLegacyDatabaseFormat } from '#main/lib/selective-migration/legacy-database.ts';
import { oldDataOffer } from '#main/lib/selective-migration/old-data-offer.ts';
import { selectiveRequests } from '#main/lib/selective-migration/request-channel.ts';
import { captureMigrationEvents } from '#main/lib/selective-migration/telemetry/migration-facts.ts';
import {
  type ReportingDeps,
  startActiveReporting,
} from '#main/lib/selective-migration/telemetry/reporting.ts';
import {
  shouldPreserveSelectiveMigrationExecutable,
  updateMigrationGuard,
} from '#main/lib/selective-migration/update-guard.ts';
import { removeHiddenChats } from '../components/chats/hidden-chats.ts';
import { claimComponents } from '../components/declared-components.ts';
import { withAppSessions } from '../components/nkapp/app-sessions.ts';
import { IdentityClaimLedgerRepository } from '../ledger/claim-ledger.ts';
import { readSourceInventory, type SourceInventory } from '../plan/source-inventory.ts';
import { keepFailure } from './keep-failure.ts';
import { MigrationController } from './migration-controller.ts';
import { MigrationRuntime } from './migration-runtime.ts';
import { openPreview } from './open-preview.ts';
import { readOldDatabase } from './source-snapshot.ts';
import { discardMoves } from './staged-moves.ts';

const log = createCategoryLogger('Claims');

/** Lets the pages move the old data, until disposed. */
export async function offerMigration(
  source: SelectiveRoots,
  reporting: ReportingDeps,
): Promise<AsyncDispose> {
  const { userData } = source;
  const durability = createSelectiveDurability(() => assertSelectiveSourceExclusive(userData));
  const ledger = new IdentityClaimLedgerRepository(getDatabase(), durability.assertExclusive);
  const readInventory = () => readOldInventory(source, ledger);
  const hasContentNow = (): boolean => {
    try {
      return hasContent(readInventory());
    } catch (error) {
      // The old data may be gone by the end of an attempt, which the pages must still learn about.
      log.warn('Failed to read the old data again', { error: errorMessage(error) });
      return false;
    }
  };
  const hasExtension = (id: string) => ledger.wasClaimed('settings', `dashboards/${id}`);
  let hasUnclaimedData = during('source', () => {
    assertLegacyDatabaseFormat(userData);
    return hasContent(readInventory());
  });
  const store = during('environment', () => {
    const created = new SelectiveEnvironmentStore(source, durability, captureMigrationEvents);
    created.initialize();
    return created;
  });
  // What a killed attempt has copied was never in its place, so nobody misses it.
  await discardMoves(getDatabase());
  await removeHiddenChats(getDatabase());

  const runtime = new MigrationRuntime({
    store,
    durability,
    getDatabase,
    components: claimComponents,
    temporaryParent: getDevizovevPath('migration'),
    admission: businessAdmission,
    updateGuard: updateMigrationGuard,
    onChange() {
      if (!runtime.isRunning) hasUnclaimedData = hasContentNow();
      controller.announce();
    },
    reportFailure: (error, jobId) => keepFailure(userData, jobId, error),
  });
  const controller = new MigrationController({
    store,
    runtime,
    openPreview: (id) => openPreview({ id, source, store, readInventory, hasExtension }),
    getAccount: () => getAuthManagerV2().localIdentity.activeScope?.identityKey ?? null,
    hasUnclaimedData: () => hasUnclaimedData,
    findRunningTask,
    onChanged(status) {
      const window = windowManager.getMainWindow();
      if (window && !window.isClosed) window.page.send(SELECTIVE_MIGRATION_CHANGED_CHANNEL, status);
    },
  });

  const disposals = new DisposableStore();
  disposals.add(startActiveReporting(source, store, reporting));
  updateMigrationGuard.bindMigrationState(() =>
    shouldPreserveSelectiveMigrationExecutable(store.readStartupReadiness()),
  );
  disposals.add(selectiveRequests.bind(controller));
  // It stays until the next start, so that the page can say that all of it has come.
  if (hasUnclaimedData) {
    oldDataOffer.set(true);
    disposals.add(() => oldDataOffer.set(false));
  }
  // A confirmed attempt continues when the user signs out. A quit ends it like a kill, and the next start cleans up.
  disposals.add(() => runtime.whenFinished());
  controller.announce();
  return () => disposals.dispose();
}

function hasContent({ chats, tasks }: SourceInventory): boolean {
  return chats.length > 0 || tasks.length > 0;
}

function findRunningTask(): SelectiveBlockingTask | null {
  const [chatId] = getChatSessions().sessions.getRunningTaskIds();
  return chatId === undefined ? null : { chatId, name: getChatRow(chatId)?.name ?? null };
}

function during<Result>(
  step: SelectiveMigrationInitializationError['step'],
  work: () => Result,
): Result {
  try {
    return work();
  } catch (error) {
    throw new SelectiveMigrationInitializationError(step, error);
  }
}

/** Lists what no identity has taken over yet. */
function readOldInventory(source: SelectiveRoots, ledger: IdentityClaimLedgerRepository) {
  return readOldDatabase(source.userData, (database) =>
    withAppSessions(
      readSourceInventory(database, (component, key) => ledger.wasClaimed(component, key)),
      database,
      source.sdkRoot,
    ),
  );
}
