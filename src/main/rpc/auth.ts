import { TRPCError } from '@trpc/server';
import * as z from 'zod';
import { getAuthManagerV2, getLoginMethods, isLoginMethodAllowed } from '#main/auth/accounts.ts';
import { getLoginIntents } from '#main/auth/auto-login.ts';
import { authStatusService } from '#main/auth/auth-status.ts';
import { followLoginWindow, sendFromLoginWindow } from '#main/auth/premium-login/login-popup.ts';
import { listPremiumLogins, startPremiumLogin } from '#main/auth/premium-login/premium-login.ts';
import { PREMIUM_LOGIN_POPUP_IPC } from '#shared/embedded-apps/bridge-channels.ts';
import { CodedError, errorMessage, hasErrorCode } from '#shared/errors.ts';
import { displayNameSchema } from '#shared/identity.ts';
import { crashReportProcedures } from './auth-crash-report.ts';
import { feedbackDeliveryProcedures } from './auth-feedback-delivery.ts';
import { feedbackDialogProcedures } from './auth-feedback-dialog.ts';
import { feedbackProcedures } from './auth-feedback.ts';
import { identityProcedures } from './auth-identities.ts';
import { usageProcedures } from './auth-usage.ts';
import { identityProcedure, publicProcedure, router } from './trpc.ts';

const loginOptionsSchema = z.object({
  realm: z.enum(['standard', 'premiumIam']).optional(),
  method: z.enum(['browser', 'qr']).optional(),
  /** A work e-mail address or a sign-in domain, for a premium sign-in. */
  organization: z.string().trim().max(320).optional(),
});

const statusOptionsSchema = z.object({ planNameLanguage: z.enum(['zh', 'zh-TW', 'en']) });

async function startLogin(options: z.infer<typeof loginOptionsSchema> = {}): Promise<string> {
  const isPremium = options.realm === 'premiumIam';
  const method = isPremium ? 'premium' : (options.method ?? 'browser');
  if (!isLoginMethodAllowed(method)) throw new CodedError('LOGIN_METHOD_NOT_ALLOWED');
  if (!isPremium) return getAuthManagerV2().startBrowserLogin(options);
  try {
    return await startPremiumLogin(options.organization);
  } catch (cause) {
    if (!hasErrorCode(cause, 'PREMIUM_ACCOUNT_BASE_MISSING')) throw cause;
    throw new TRPCError({ code: 'PRECONDITION_FAILED', message: errorMessage(cause), cause });
  }
}

export const authProcedures = router({
  ...crashReportProcedures,
  ...feedbackProcedures,
  ...feedbackDeliveryProcedures,
  ...feedbackDialogProcedures,
  ...identityProcedures,
  ...usageProcedures,

  /** Returns who is signed in. Pages ask again when the local identity changes. */
  status: publicProcedure.input(statusOptionsSchema.optional()).query(async ({ input }) => {
    const manager = getAuthManagerV2();
    await manager.restore();
    // Only a screen that shows the plan waits for the network.
    if (input) await manager.ensureUserPlan();
    const { authState, loggedIn, userId, username, isBiz, orgName } =
      authStatusService.getCachedStatus();
    return {
      ...authStatusService.getCachedProfile(input?.planNameLanguage),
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

  loginMethods: publicProcedure.query(getLoginMethods),

  /** Opens the sign-in page and returns its address. */
  startLogin: publicProcedure
    .input(loginOptionsSchema.optional())
    .mutation(({ input }) => startLogin(input)),

  /** Returns the sign-in that a link has asked for, once. */
  consumePendingAutoLogin: publicProcedure.mutation(() => {
    const intent = getLoginIntents().consumePendingAutoLogin();
    return { pending: intent !== null, source: intent?.source, edition: intent?.edition };
  }),

  listPremiumLogins: publicProcedure.query(listPremiumLogins),

  /** Yields what the window for an organisation's sign-in page shows besides that page. */
  followLoginWindow: publicProcedure.subscription(({ signal }) => followLoginWindow(signal)),

  /** Loads the sign-in page again, or shows it in the user's browser. */
  sendFromLoginWindow: publicProcedure
    .input(z.enum(PREMIUM_LOGIN_POPUP_IPC))
    .mutation(({ input }) => sendFromLoginWindow(input)),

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
