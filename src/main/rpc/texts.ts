import * as z from 'zod';
import { getApiErrorOverrides } from '#main/lib/texts/api-error-translation.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { publicProcedure, router } from './trpc.ts';

export const textProcedures = router({
  /** Returns the texts of the profile or the server that replace an error card's packaged ones. */
  getApiErrorOverrides: publicProcedure
    .input(z.object({ key: z.string(), language: z.string() }))
    .query(({ input }) => ({
      ...getApiErrorOverrides(input.key, input.language),
      /** Whether the organisation wants the card to identify the failure for its support. */
      hasDetails: AppProfile.policy.flag('agent.apiErrorDetailsEnabled'),
    })),
});
