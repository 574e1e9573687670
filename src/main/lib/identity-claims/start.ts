import { existsSync } from 'node:fs';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { readIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { adoptClaimedMemory } from '#main/lib/memory/import/claimed-memory.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { type AsyncDispose, DisposableStore } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { SelectiveMigrationAdmissionService } from '#main/lib/selective-migration/admission.ts';
import { selectiveMigrationInitializationDiagnostic } from '#main/lib/selective-migration/initialization-diagnostic.ts';
import { getLegacyReadiness } from '#main/lib/selective-migration/legacy-readiness.ts';
import { getSelectiveEnvironmentContext } from '#main/lib/selective-migration/selective-environment.ts';
import {
  startActiveReporting,
  startV1NewPopulationReporting,
} from '#main/lib/selective-migration/telemetry/reporting.ts';
import { offerMigration } from './runtime/offer-migration.ts';
import { hasUnfinishedMoves } from './runtime/staged-moves.ts';

/** Offers to move the data that all accounts of the computer once shared, wherever there is some. */
export async function startSelectiveMigration(): Promise<AsyncDispose> {
  const startup = readIdentityStartupRoots();
  if (!startup) return () => {};
  const { source, sdkLayout, databaseKind } = startup;
  const accounts = getAuthManagerV2();
  const disposals = new DisposableStore();
  const stopped = new AbortController();
  disposals.add(() => stopped.abort());
  const reporting = {
    tracking: trackingService,
    onAccountChanged: accounts.onAuthContextChanged,
    readAccountRef: () => accounts.peekMigrationTelemetryAccountRef(),
    signal: stopped.signal,
  };
  if (sdkLayout === 'legacy-v1') {
    disposals.add(startV1NewPopulationReporting(source.userData, reporting));
  }
  const context = getSelectiveEnvironmentContext();
  if (context) {
    disposals.add(startActiveReporting(source, context.store, reporting));
    getLegacyReadiness()?.markBusinessReady();
  }
  const { path: oldDatabase } = PathManager.selectiveDatabase(source.userData);
  if (context || databaseKind || !existsSync(oldDatabase)) return () => disposals.dispose();

  const log = createCategoryLogger('Claims');
  disposals.add(followIdentity({ accounts, activate: adoptClaimedMemory, log }));
  const admission = new SelectiveMigrationAdmissionService({
    isEnabled() {
      const user = accounts.getUser();
      if (!user) return false;
      return AppProfile.selectiveMigration.isEntryEnabledForPersonalVersion(!user.isBiz);
    },
    mustContinue: () => hasUnfinishedMoves(getDatabase()),
    start: () => offerMigration(source, reporting),
    onError: (error) =>
      log.warn(
        'Selective migration entry unavailable; legacy business startup continues',
        selectiveMigrationInitializationDiagnostic(error),
      ),
  });
  disposals.add(() => admission.dispose());
  disposals.add(admission.follow(accounts.onAuthContextChanged));
  return () => disposals.dispose();
}
