import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { assertLocalIdentityScope, captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { identityHash } from '#main/lib/data/paths/path-layout.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import type { SelectiveTarget } from '#shared/data-import/selective-requests.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { SelectiveEnvironmentStore } from '#main/lib/selective-migration/environment-store.ts';
import { listDashboardMigrationItems } from '../components/settings/migration-plans.ts';
import { SelectivePreview } from '../plan/preview.ts';
import { buildSelectiveSourceGraph } from '../plan/source-graph.ts';
import type { SourceInventory } from '../plan/source-inventory.ts';
import { readTargets } from '../plan/targets.ts';
import type { PreviewOpening } from './migration-controller.ts';

interface PreviewOptions {
  id: string | undefined;
  source: SelectiveRoots;
  store: SelectiveEnvironmentStore;
  readInventory: () => SourceInventory;
  /** Returns whether a dashboard has come with an earlier migration. */
  hasExtension: (id: string) => boolean;
}

/** Reads what there is to divide, and among which accounts of the signed-in user. */
export async function openPreview({
  id,
  source,
  store,
  readInventory,
  hasExtension,
}: PreviewOptions): Promise<PreviewOpening> {
  const accounts = getAuthManagerV2();
  const scope = captureLocalIdentityScope();
  const assertAccount = () => assertLocalIdentityScope(scope);
  const { signal } = new AbortController();
  const [[directory, identities], extensions] = await Promise.all([
    Promise.all([accounts.getMigrationTargetDirectory(), accounts.listIdentities()]).catch(
      (cause: unknown) => {
        assertAccount();
        throw new IdentityClaimError('SELECTIVE_ACCOUNTS_UNAVAILABLE', { cause });
      },
    ),
    listDashboardMigrationItems({ source, signal }),
  ]);
  assertAccount();

  const { claimantIdentityKey, telemetryAccountRef } = directory;
  const targets = directory.targets.map(({ identityKey, orgId }) => ({
    targetRef: identityHash(identityKey),
    identityKey,
    orgId,
  }));
  const targetViews = targets.map(({ targetRef, identityKey, orgId }): SelectiveTarget => ({
    targetRef,
    kind: orgId === null ? 'personal' : 'organization',
    organizationName: identities.find((identity) => identity.orgId === orgId)?.orgName ?? null,
    isCurrent: identityKey === claimantIdentityKey,
  }));
  const items = extensions.items.filter((item) => !hasExtension(item.id));
  const inventory = readInventory();
  const { sourceId } = store.requireState();
  const preview = new SelectivePreview({
    id,
    source: {
      graph: buildSelectiveSourceGraph(sourceId, inventory),
      inventory,
      extensions: { ...extensions, items },
    },
    targets: readTargets({
      claimantIdentityKey,
      targets: targets.map(({ targetRef, identityKey }) => ({ targetRef, identityKey })),
    }),
    targetViews,
    modeName: (sessionNamespace) => AppProfile.resolveModeByNamespace(sessionNamespace)?.name,
  });
  const accountRef = identityHash(claimantIdentityKey);
  return { preview, accountRef, telemetryAccountRef, assertAccount };
}
