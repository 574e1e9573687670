import * as z from 'zod/mini';

/** The account that a page works for. `orgId` is empty for an account without an organisation. */
export const spaceScopeSchema = z.object({
  userId: z.string().check(z.minLength(1)),
  orgId: z.string(),
});
export type SpaceScope = z.infer<typeof spaceScopeSchema>;
