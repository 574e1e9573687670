import * as z from 'zod';
import { isLocalIdentityKey } from '#main/auth/identity/identity-key.ts';
import { selectiveJobIdSchema } from '#shared/selective-job-id.ts';

export const claimIdentityKeySchema = z.string().refine(isLocalIdentityKey);

/** A SHA-256 digest. */
export const claimDigestSchema = z.string().regex(/^[0-9a-f]{64}$/);

/** What a claim takes over, in this order. */
export const CLAIM_COMPONENTS = [
  'workspaces',
  'chats',
  'cron',
  'channels',
  'awareness',
  'settings',
  'connectors',
  'nkapp',
  'renderer',
] as const;

/** What pages have stored stays with the device when data moves into one identity. */
export const SELECTIVE_CLAIM_COMPONENTS = CLAIM_COMPONENTS.filter((name) => name !== 'renderer');

const counter = z.int().min(0);
const identityKey = claimIdentityKeySchema;

/**
 * `identity-claim/v1/bootstrap.json`: who claims the data of an older installation, written before there is
 * a database to keep it in. Its presence also marks a device that began with identities.
 */
export const claimBootstrapSchema = z.strictObject({
  version: z.literal(1),
  planVersion: z.literal(1),
  sourceId: z.uuid(),
  jobId: z.union([z.uuid(), selectiveJobIdSchema]),
  revision: counter,
  createdAt: counter,
  claimant: z.discriminatedUnion('trigger', [
    z.strictObject({ trigger: z.literal('awaiting_login') }),
    z.strictObject({ trigger: z.literal('invalid_upgrade_identity') }),
    z.strictObject({ trigger: z.literal('upgrade_authenticated'), identityKey }),
    z.strictObject({ trigger: z.literal('first_login'), identityKey }),
  ]),
  /** The name is fixed, so that no page can point the claim at another file. */
  backup: z
    .strictObject({
      manifestDigest: claimDigestSchema,
      manifestName: z.literal('backup-manifest.json'),
    })
    .nullable(),
  /** Whether this record or the database has the last word on the claimant. */
  handoff: z.enum(['bootstrap', 'ledger']),
});
