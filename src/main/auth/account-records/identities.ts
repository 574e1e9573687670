import * as z from 'zod';
import type { AuthUser } from '#main/auth/credential/credential.ts';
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

/** The user's ids in the workplace messenger. */
export interface TambloIdentityContext {
  tambloUid: string | null;
  tambloCorpId: string | null;
}

/** Says how the user's organisation is linked to another platform. */
export interface OrganizationAssociationFact {
  userId: string;
  orgId: string | null;
  personal: boolean;
  observedAt: number;
  associationType?: string;
}

export function parseIdentities(response: unknown): ListedIdentity[] {
  const list = z.object({ identities: z.array(identitySchema) }).safeParse(response).data;
  if (!list) throw malformed('identity list is invalid');
  return list.identities;
}

/** Finds the user's messenger ids. An identity counts only if no other one matches as well. */
export function resolveTambloIdentityContext(
  user: AuthUser,
  identities: readonly ListedIdentity[],
): TambloIdentityContext {
  const isAssociation = (identity: ListedIdentity): boolean =>
    user.isBiz &&
    identity.target === 'biz' &&
    identity.orgId === user.orgId &&
    identity.teamId === user.teamId &&
    (!identity.userId || identity.userId === user.id) &&
    identity.associationType === 'tamblo' &&
    identity.memberStatus === 'active';
  const association = single(identities.filter(isAssociation));
  const personal = single(identities.filter(({ target }) => target === 'c'));
  const uids = [user.detail?.tambloUid, association?.tambloUid, personal?.tambloUid];
  return {
    tambloUid: uids.map((uid) => uid?.trim()).find(Boolean) ?? null,
    tambloCorpId: association?.associationId?.trim() || null,
  };
}

/** Returns null if the identities say nothing definite about the user's organisation. */
export function findOrganizationAssociation(
  user: AuthUser,
  identities: readonly ListedIdentity[],
): OrganizationAssociationFact | null {
  const ofOrganization = identities.filter(({ orgId }) => orgId === user.orgId);
  const members = ofOrganization.filter(({ target }) => target === 'biz');
  const type = single([...new Set(members.map(({ associationType }) => associationType))])?.trim();
  const personal = !user.isBiz && ofOrganization.some(({ target }) => target === 'c');
  if (!type && !personal) return null;
  const fact = { userId: user.id, orgId: user.orgId, personal, observedAt: Date.now() };
  return type ? { ...fact, associationType: type } : fact;
}

function single<Item>(items: readonly Item[]): Item | undefined {
  return items.length === 1 ? items[0] : undefined;
}
