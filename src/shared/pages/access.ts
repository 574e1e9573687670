import * as z from 'zod';
import { validItems } from '#shared/valid-items.ts';

const accessModes = [
  'only_me',
  'members',
  'organization',
  'tamblo_user',
  'tamblo_organization',
  'anyone',
] as const;

const accessModeSchema = z.enum(accessModes);
export type AccessMode = z.infer<typeof accessModeSchema>;

const memberIdsSchema = z.array(z.string().min(1).max(200)).max(200).default([]);

/** Says who may open a page. */
export const pagesPublishAccessSelectionSchema = z.object({
  accessMode: accessModeSchema,
  accessMembers: memberIdsSchema,
});
export type AccessSelection = z.infer<typeof pagesPublishAccessSelectionSchema>;

/** The same selection, as the confirmation card sends it. */
export const cloudConfirmationDataSchema = z.strictObject({
  access_mode: accessModeSchema,
  access_members: memberIdsSchema,
});

export const cloudConfirmationMemberQuerySchema = z.strictObject({
  page: z.int().min(1),
  limit: z.int().min(1).max(100),
  usernameLike: z.string().max(100).optional(),
});
export type MemberQuery = z.infer<typeof cloudConfirmationMemberQuerySchema>;

export const memberPageSchema = z.object({
  members: validItems(z.object({ userId: z.string(), userName: z.string() })),
  total: z.number(),
});

/** The single sign-on policy of a page, as the service stores it. */
export const ssoPolicySchema = z.object({
  ssoProvider: z.string(),
  ssoScope: z.string(),
  ssoMembers: z.array(z.string()).optional(),
});
type SsoPolicy = z.infer<typeof ssoPolicySchema>;

export const accessRightsSchema = z.object({
  canAccessControl: z.boolean(),
  tambloBound: z.boolean(),
  canPublishPublicly: z.boolean(),
  /** The modes that the service can enforce. By default it can enforce all. */
  supportedModes: z.array(accessModeSchema).optional(),
});
export type AccessRights = z.infer<typeof accessRightsSchema>;

export const pagesConfirmationPresentation = 'pages-publish-access-control';

/** Binds a request of the confirmation card to the call that it confirms. */
export const confirmationReferenceSchema = z.object({
  toolCallId: z.string(),
  subChatId: z.string(),
  sessionId: z.string(),
  turnId: z.string(),
});
export type ConfirmationReference = z.infer<typeof confirmationReferenceSchema>;

export const confirmationPayloadSchema = z.object({
  presentation: z.literal(pagesConfirmationPresentation),
  sessionId: z.string(),
  turnId: z.string(),
  /** Who may open the page now, if it has been published before. */
  current: pagesPublishAccessSelectionSchema.optional(),
});

const policies: Record<AccessMode, SsoPolicy> = {
  only_me: { ssoProvider: 'nuvikwork', ssoScope: 'owner' },
  members: { ssoProvider: 'nuvikwork', ssoScope: 'members' },
  organization: { ssoProvider: 'nuvikwork', ssoScope: 'organization' },
  tamblo_user: { ssoProvider: 'tamblo', ssoScope: 'user' },
  tamblo_organization: { ssoProvider: 'tamblo', ssoScope: 'organization' },
  anyone: { ssoProvider: '', ssoScope: '' },
};

export function toSsoPolicy({ accessMode, accessMembers }: AccessSelection): SsoPolicy {
  return { ...policies[accessMode], ssoMembers: accessMode === 'members' ? accessMembers : [] };
}

/** Returns the mode that a policy stands for, or undefined if it is not one of ours. */
export function accessModeOf({ ssoProvider, ssoScope }: SsoPolicy): AccessMode | undefined {
  return accessModes.find(
    (mode) => policies[mode].ssoProvider === ssoProvider && policies[mode].ssoScope === ssoScope,
  );
}

/** Lists the modes that the user may choose, the most restrictive first. */
export function listAllowedModes(rights: AccessRights): AccessMode[] {
  return accessModes.filter((mode) => {
    if (rights.supportedModes?.includes(mode) === false) return false;
    if (mode === 'anyone') return rights.canPublishPublicly;
    if (!rights.canAccessControl) return false;
    // Anybody can get an account of the messaging product, so this mode counts as public.
    if (mode === 'tamblo_user') return rights.tambloBound && rights.canPublishPublicly;
    return mode !== 'tamblo_organization' || rights.tambloBound;
  });
}
