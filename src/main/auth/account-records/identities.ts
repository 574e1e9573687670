import * as z from 'zod';
import { malformed } from './envelope.ts';

const text = z.string().nullable().default(null);

const identitySchema = z
  .object({
    target: z.enum(['c', 'biz']),
    user_id: text,
    org_id: text,
    org_name: text,
    team_id: text,
    member_status: text,
    association_type: text,
    association_id: text,
    tamblo_uid: text,
  })
  .transform((identity) => ({
    target: identity.target,
    userId: identity.user_id,
    orgId: identity.org_id,
    orgName: identity.org_name,
    teamId: identity.team_id,
    memberStatus: identity.member_status,
    associationType: identity.association_type,
    associationId: identity.association_id,
    tambloUid: identity.tamblo_uid,
  }));

/** One of the identities that a user can work as. */
export type ListedIdentity = z.output<typeof identitySchema>;

export function parseIdentities(response: unknown): ListedIdentity[] {
  const list = z.object({ identities: z.array(identitySchema) }).safeParse(response).data;
  if (!list) throw malformed('identity list is invalid');
  return list.identities;
}
