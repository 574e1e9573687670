import * as z from 'zod';
import { isLocalIdentityKey } from '#main/auth/identity/identity-key.ts';
import { selectiveJobIdSchema } from '#shared/selective-job-id.ts';

export const claimIdentityKeySchema = z.string().refine(isLocalIdentityKey);

/** A SHA-256 digest in lowercase hex. */
export const claimDigestSchema = z.string().regex(/^[0-9a-f]{64}$/);

/** The components that a claim takes over, in order. */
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

export type ClaimComponentName = (typeof CLAIM_COMPONENTS)[number];

/** A selective migration leaves the pages' storage with the device. */
export const SELECTIVE_CLAIM_COMPONENTS = CLAIM_COMPONENTS.filter((name) => name !== 'renderer');

const counter = z.int().min(0);
const identityKey = claimIdentityKeySchema;

/**
 * The content of `identity-claim/v1/bootstrap.json`. It records who claims the data of an older installation
 * before there is a database to hold the claim. Its presence also marks a device that started with identities.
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
  /** Says whether this record or the claim ledger is authoritative for the claimant. */
  handoff: z.enum(['bootstrap', 'ledger']),
});
