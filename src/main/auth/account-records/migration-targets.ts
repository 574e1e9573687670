import * as z from 'zod';
import type { AuthData } from '#main/auth/credential/credential.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { malformed } from './envelope.ts';

const directorySchema = z.object({
  site_users: z.array(
    z.object({ user_id: z.string().min(1), org_id: z.string().nullable().default(null) }),
  ),
});

/** The accounts of one person. The personal one has no organisation. */
export interface AccountDirectory {
  siteUsers: { userId: string; orgId: string | null }[];
}

interface MigrationClaimant {
  authority: string;
  authRealm: AuthData['authRealm'];
  /** Names the sign-in session, so that a claim cannot outlive it. */
  sessionRef: string;
  claimantIdentityKey: string;
}

/** The identities that a selective migration may move data into. */
export interface MigrationTargetDirectory extends MigrationClaimant {
  /** The personal one has no organisation. */
  targets: { identityKey: string; orgId: string | null }[];
  /** Names the person in telemetry without revealing their id. Null if they have no personal account. */
  telemetryAccountRef: string | null;
}

export function parseAccountDirectory(response: unknown): AccountDirectory {
  const directory = directorySchema.safeParse(response).data;
  if (!directory) throw malformed('account directory is invalid');
  const siteUsers = directory.site_users.map((user) => ({
    userId: user.user_id,
    orgId: user.org_id,
  }));
  return { siteUsers };
}

export function personalUserIdOf({ siteUsers }: AccountDirectory): string | null {
  return siteUsers.find(({ orgId }) => orgId === null)?.userId ?? null;
}

/** `keyOf` derives the identity key of an account at the claimant's authority. */
export function createMigrationTargetDirectory(
  { siteUsers }: AccountDirectory,
  claimant: MigrationClaimant,
  keyOf: (user: AccountDirectory['siteUsers'][number]) => string | null,
): MigrationTargetDirectory {
  const targets = siteUsers.flatMap((user) => {
    const identityKey = keyOf(user);
    return identityKey === null ? [] : { identityKey, orgId: user.orgId };
  });
  const key = targets.find(({ orgId }) => orgId === null)?.identityKey;
  const telemetryAccountRef = key ? migrationTelemetryAccountRefFromPersonalIdentity(key) : null;
  return { ...claimant, targets, telemetryAccountRef };
}

export function migrationTelemetryAccountRefFromPersonalIdentity(identityKey: string): string {
  return sha256Hex(`migration-account:${identityKey}`);
}
