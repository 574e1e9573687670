import * as z from 'zod';

const id = z.string().min(1);
const counter = z.int().min(0).optional();

/** Names the member and organisation for which a page wants to open a link, and the session of that choice. */
export const pendingOrganizationTargetSchema = z.object({
  orgId: id,
  teamId: id,
  userId: id.optional(),
  sessionGeneration: counter,
  identityVersion: counter,
});

export type PendingOrganizationTarget = z.infer<typeof pendingOrganizationTargetSchema>;
