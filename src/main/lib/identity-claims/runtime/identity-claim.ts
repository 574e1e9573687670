import type { AppDatabase } from '#main/lib/data/db/database.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import {
  readIdentityStartupRoots,
  type SelectiveRoots,
} from '#main/lib/data/paths/startup-roots.ts';
import type { SelectiveMigrationPlan } from '#main/lib/selective-migration/plan-records.ts';
import type { IdentityClaim } from '../components/component.ts';
import type { IdentityClaimLedgerRepository } from '../ledger/claim-ledger.ts';
import type { ClaimPermit, ClaimPermitAuthority } from '../permits/permit-authority.ts';
import type { SourceSnapshot } from './source-snapshot.ts';
import { stageMove } from './staged-moves.ts';

interface ClaimFacts {
  jobId: string;
  plan: SelectiveMigrationPlan;
  isDirect: boolean;
  source: SourceSnapshot;
  sourceRoots: SelectiveRoots;
  /** The roots that receive the files. */
  roots: SelectiveRoots;
  database: AppDatabase;
  databasePath: string;
  temporaryDirectory: string;
  ledger: IdentityClaimLedgerRepository;
  permits: ClaimPermitAuthority;
  permit: ClaimPermit;
  assertExclusive: () => void;
  advance: (count: number) => void;
}

/** Describes to the components what one identity of the plan receives. */
export function createIdentityClaim(identityKey: string, facts: ClaimFacts): IdentityClaim {
  const { jobId, plan, isDirect, roots, permits, permit, ledger, database } = facts;
  const idsOf = (entries: readonly { id: string; identityKey: string }[] = []) =>
    new Set(entries.filter((entry) => entry.identityKey === identityKey).map(({ id }) => id));
  const isLegacyLayout = PathManager.usesLegacyFreshIdentityLayout(
    roots.sdkRoot,
    readIdentityStartupRoots(),
  );
  return {
    jobId,
    identityKey,
    isClaimant: identityKey === (plan.retainedDataIdentityKey ?? plan.claimantIdentityKey),
    isDirect,
    cutoverAt: plan.cutoverAt,
    chatIds: idsOf(plan.chats),
    taskIds: idsOf(plan.tasks),
    extensionIds: idsOf(plan.extensions),
    source: {
      database: facts.source.database,
      databasePath: facts.databasePath,
      roots: facts.sourceRoots,
    },
    database,
    roots,
    directory: (resource) =>
      PathManager.sdkResourceDirectory(roots.sdkRoot, identityKey, resource, isLegacyLayout),
    temporaryDirectory: facts.temporaryDirectory,
    signal: permits.watchCancellation(permit),
    assertCurrent() {
      facts.assertExclusive();
      permits.renew(permit, 'workspaces');
    },
    wasClaimed: (component, sourceKey) => ledger.wasClaimed(component, sourceKey),
    stage: (target) => stageMove(database, jobId, target),
    advance: (count = 1) => facts.advance(count),
  };
}
