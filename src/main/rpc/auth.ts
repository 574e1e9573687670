import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { authStatusService } from '#main/auth/auth-status.ts';
import { publicProcedure, router } from './trpc.ts';

export const authProcedures = router({
  /** Who is signed in. Pages ask again when they hear of another local identity. */
  status: publicProcedure.query(async () => {
    const manager = getAuthManagerV2();
    await manager.restore();
    const { loggedIn, userId, username, isBiz, orgName } = authStatusService.getCachedStatus();
    return {
      loggedIn,
      userId,
      username,
      isBiz,
      orgName,
      localIdentity: manager.getLocalIdentityStatus(),
      /** The sign-in page that is open in a browser; `desktopApi.openExternal` opens it again. */
      pendingLoginUrl: manager.login.pendingUrl,
    };
  }),

  /** Opens the sign-in page in the user's browser. */
  startLogin: publicProcedure.mutation(() => getAuthManagerV2().login.start()),

  /** Settles when the user is signed in or the attempt has failed. */
  waitForLogin: publicProcedure.mutation(async ({ ctx }) => {
    await getAuthManagerV2().login.wait();
    // The user is still looking at their browser.
    await ctx.caller?.window.focus();
  }),

  cancelLogin: publicProcedure.mutation(() => getAuthManagerV2().login.cancel()),

  logout: publicProcedure.mutation(() => getAuthManagerV2().logout()),

  /** Has the account service confirm the identity; unforced only if it has not for a day. */
  refreshLocalIdentityStatus: publicProcedure
    .input(z.object({ force: z.boolean() }))
    .mutation(({ input }) => getAuthManagerV2().refreshLocalIdentityStatus(input)),
});
