import * as z from 'zod';
import { getAlternativeLoginMethods, getAuthManagerV2 } from '#main/auth/accounts.ts';
import { authStatusService } from '#main/auth/auth-status.ts';
import { displayNameSchema } from '#shared/identity.ts';
import { identityProcedure, publicProcedure, router } from './trpc.ts';

const loginOptionsSchema = z.object({
  realm: z.enum(['standard', 'premiumIam']).optional(),
  method: z.enum(['browser', 'qr']).optional(),
});

export const authProcedures = router({
  /** Returns who is signed in. Pages ask again when the local identity changes. */
  status: publicProcedure.query(async () => {
    const manager = getAuthManagerV2();
    await manager.restore();
    const { authState, loggedIn, userId, username, isBiz, orgName } =
      authStatusService.getCachedStatus();
    return {
      authState,
      loggedIn,
      userId,
      username,
      isBiz,
      orgName,
      localIdentity: manager.getLocalIdentityStatus(),
      /** The sign-in page that is waiting for the user. */
      pendingLoginUrl: manager.pendingLoginUrl,
    };
  }),

  alternativeLoginMethods: publicProcedure.query(getAlternativeLoginMethods),

  /** Opens the sign-in page and returns its address. */
  startLogin: publicProcedure
    .input(loginOptionsSchema.optional())
    .mutation(({ input }) => getAuthManagerV2().startBrowserLogin(input)),

  /** Settles when the user is signed in or the attempt has failed. */
  waitForLogin: publicProcedure
    .input(z.object({ expectedAuthUrl: z.string() }).optional())
    .mutation(async ({ ctx, input }) => {
      await getAuthManagerV2().waitForLogin(input);
      // The browser still has the focus.
      await ctx.caller?.window.focus();
    }),

  reopenLoginPage: publicProcedure.mutation(() => getAuthManagerV2().reopenLoginPage()),

  cancelLogin: publicProcedure.mutation(() => getAuthManagerV2().cancelPendingDeviceFlow()),

  logout: publicProcedure.mutation(() => getAuthManagerV2().logout()),

  rename: identityProcedure
    .input(z.object({ name: displayNameSchema }))
    .mutation(({ input }) => getAuthManagerV2().renameUser(input.name)),

  /** Verifies the identity with the account service; without `force`, at most once a day. */
  refreshLocalIdentityStatus: publicProcedure
    .input(z.object({ force: z.boolean() }))
    .mutation(({ input }) => getAuthManagerV2().refreshLocalIdentityStatus(input)),
});
