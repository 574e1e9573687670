import * as z from 'zod';
import { getAccountServices } from '#main/auth/account-services.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { withAccessToken } from '#main/auth/api/open-api.ts';
import type { AccountRequests } from '#main/auth/usage/account-requests.ts';
import { embedCreditUsagePage, readUsageScreen } from '#main/auth/usage/usage-screen.ts';
import { requestTokenPlan } from '#main/auth/usage/token-plan.ts';
import { getLocalSessionTitles } from '#main/lib/data/chats/session-titles.ts';
import { signInGuest } from '#main/lib/in-app-browser/start.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { Guest } from '#platform/shell/guests/api.ts';
import { billingsInputSchema } from '#shared/account/usage.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import { ACCOUNT_SCREEN_EVENTS } from '#shared/tracking-events/account.ts';
import { identityProcedure } from './trpc.ts';

const screenEventSchema = z.object({
  event_type: z.enum(ACCOUNT_SCREEN_EVENTS),
  kind: z.string().max(40).optional(),
  delivery: z.literal('in-app').optional(),
  action: z.enum(['dismiss', 'open_settings']).optional(),
});

function request<Result>(call: (requests: AccountRequests, token: string) => Promise<Result>) {
  const { requests } = getAccountServices();
  return withAccessToken(getAuthManagerV2(), (token) => call(requests, token));
}

function tokenPlan(action: 'read' | 'bind' | 'unbind') {
  return requestTokenPlan(action, { api: getAccountServices().api, manager: getAuthManagerV2() });
}

/** The procedures of the `auth` router for the account's usage, plan and settings. */
export const usageProcedures = {
  getUsageScreen: identityProcedure.query(readUsageScreen),

  /** Shows the organisation's usage page in an element of the calling page until it unsubscribes. */
  embedCreditUsage: identityProcedure
    .input(z.object({ slot: z.string().regex(/^[\w-]+$/) }))
    .subscription(async function* ({ ctx, input, signal }) {
      if (!ctx.caller || !signal) return;
      const { identityKey } = ctx.scope;
      const signIn = (guest: Guest) => signInGuest(guest, identityKey);
      yield* embedCreditUsagePage({ host: ctx.caller.page, slot: input.slot, signIn }, signal);
    }),

  getUsage: identityProcedure.query(() => getAccountServices().usage.refreshAccountUsage()),

  /** Yields the usage after each refresh, whoever asked for it. */
  onUsage: identityProcedure.subscription(({ signal }) =>
    eventStream(getAccountServices().usage.onUsage, signal),
  ),

  getQuotaCycle: identityProcedure.query(() => getAccountServices().usage.getAccountQuotaCycle()),

  getBillings: identityProcedure
    .input(billingsInputSchema)
    .query(({ input }) => getAccountServices().usage.getAccountBillings(input)),

  getBillingSessionTitles: identityProcedure
    .input(z.object({ session_ids: z.array(z.string()).max(500) }))
    .query(({ input }) => {
      const titles = getLocalSessionTitles(input.session_ids);
      return { items: Array.from(titles, ([session_id, title]) => ({ session_id, title })) };
    }),

  refreshAfterUpgrade: identityProcedure
    .input(z.object({ reason: z.string().max(40), source: z.string().max(40) }))
    .mutation(({ input: { reason, source } }) =>
      getAccountServices().usage.refreshAccountStatusForProUpgrade(reason, source),
    ),

  getTokenPlan: identityProcedure.query(() => tokenPlan('read')),
  setTokenPlanBound: identityProcedure
    .input(z.object({ bound: z.boolean() }))
    .mutation(({ input }) => tokenPlan(input.bound ? 'bind' : 'unbind')),

  getCloudAccountBinding: identityProcedure.query(() =>
    request((requests, token) => requests.fetchSorvelAccountBinding(token)),
  ),

  getDataPolicy: identityProcedure.query(() =>
    request((requests, token) => requests.fetchDataPolicy(token)),
  ),
  setDataPolicy: identityProcedure
    .input(z.object({ shared: z.boolean() }))
    .mutation(async ({ input: { shared } }) => {
      const policy = await request((requests, token) =>
        requests.updateDataPolicySetting(token, shared),
      );
      if (!policy) throw new CodedError('SERVER_ERROR');
      return policy;
    }),

  trackScreenEvent: identityProcedure
    .input(screenEventSchema)
    .mutation(({ input }) => trackingService.track(input)),
};
