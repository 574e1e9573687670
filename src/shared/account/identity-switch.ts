import * as z from 'zod';

/** The identity to switch to: the personal one ("c"), or a membership of an organisation ("biz"). */
export const requestedIdentitySchema = z.object({
  target: z.enum(['c', 'biz']),
  userId: z.string().nullish(),
  orgId: z.string().nullish(),
  teamId: z.string().nullish(),
});

export type RequestedIdentity = z.infer<typeof requestedIdentitySchema>;
