import * as z from 'zod';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { selectiveDigest } from '#main/lib/system/identity-startup/selective-digest.ts';
import { claimIdentityKeySchema } from '../claim-records.ts';

const snapshotSchema = z.strictObject({
  claimantIdentityKey: claimIdentityKeySchema,
  targets: z.array(
    z.strictObject({ targetRef: z.string().min(1), identityKey: claimIdentityKeySchema }),
  ),
});

export type TargetSnapshot = z.infer<typeof snapshotSchema>;

export interface SelectiveTargets {
  snapshot: TargetSnapshot;
  /** Maps each reference to its identity. */
  targets: ReadonlyMap<string, string>;
  digest: string;
}

/** Validates the identities that may receive data. All of them belong to the person who is signed in. */
export function readTargets(value: unknown): SelectiveTargets {
  const snapshot = snapshotSchema.parse(value);
  const { claimantIdentityKey } = snapshot;
  const pairs = snapshot.targets.map(
    ({ targetRef, identityKey }) => [targetRef, identityKey] as const,
  );
  const targets = new Map(pairs);
  const identityKeys = [...targets.values()];
  if (targets.size < pairs.length || !identityKeys.includes(claimantIdentityKey)) {
    throw new IdentityClaimError('SELECTIVE_TARGETS_INVALID');
  }
  const authority = authorityOf(claimantIdentityKey);
  if (identityKeys.some((key) => authorityOf(key) !== authority)) {
    throw new IdentityClaimError('SELECTIVE_TARGET_AUTHORITY_MISMATCH');
  }
  const digest = selectiveDigest(pairs.toSorted(([one], [other]) => one.localeCompare(other)));
  return { snapshot, targets, digest };
}

function authorityOf(identityKey: string): unknown {
  return (JSON.parse(identityKey.slice('v2:'.length)) as unknown[])[0];
}
