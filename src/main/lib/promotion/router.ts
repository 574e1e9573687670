import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { identitySwitchTasks } from '#main/auth/identity-switch/switch-tasks.ts';
import { identityProcedure, publicProcedure, router } from '#main/rpc/trpc.ts';
import { disposeAll } from '#shared/async/disposable.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import { localIdentityScopeSchema } from '#shared/identity.ts';
import { getDesktopPromotionPolicy } from './admission.ts';
import { onPromotionChanged } from '#main/lib/demo-tasks/promotion-link.ts';
import { getDesktopPromotion } from './desktop-promotion.ts';

const identityTimeoutMs = 15_000;
const id = z.string().min(1).max(200);

const startupScreenInput = z.object({
  expectedScope: z.optional(localIdentityScopeSchema),
  /** Milliseconds since the epoch. */
  deadline: z.number(),
  resumeOnboarding: z.boolean().optional(),
});

const desktopPromotion = router({
  beginStartupScreen: identityProcedure
    .input(startupScreenInput)
    .mutation(({ ctx, input: { expectedScope = ctx.scope, deadline, resumeOnboarding } }) =>
      getDesktopPromotion().resolveDesktopPromotionStartupScreen(
        expectedScope,
        deadline,
        resumeOnboarding,
      ),
    ),
  settleStartupScreen: identityProcedure
    .input(z.object({ token: id, outcome: z.enum(['complete', 'dismissed']) }))
    .mutation(({ ctx, input: { token, outcome } }) =>
      getDesktopPromotion().settleStartupScreen(token, outcome, ctx.scope),
    ),
  inspect: identityProcedure
    .input(z.object({ force: z.boolean().optional() }))
    .query(({ ctx, input }) =>
      getDesktopPromotion().inspectDesktopPromotion(ctx.scope, input.force),
    ),
  choose: identityProcedure
    .input(z.object({ roleId: id, caseId: id }))
    .mutation(({ ctx, input }) => getDesktopPromotion().chooseDesktopPromotion(input, ctx.scope)),
  prefetch: identityProcedure
    .input(z.object({ roleId: id }))
    .mutation(({ input }) => getDesktopPromotion().prefetchDesktopPromotion(input.roleId)),
  claim: identityProcedure.mutation(({ ctx }) =>
    getDesktopPromotion().claimDesktopPromotion(ctx.scope),
  ),
  /** Throws `IDENTITY_SWITCH_TASKS_RUNNING` until the running tasks have ended. */
  switchToPersonalIdentity: publicProcedure.mutation(async ({ ctx }) => {
    const scope = captureLocalIdentityScope(ctx.expectedScope);
    await runWithChatIdentityScope(scope, async () => {
      const { runningTasks } = await identitySwitchTasks.getIdentitySwitchTaskImpact(scope);
      if (runningTasks > 0) throw new CodedError('IDENTITY_SWITCH_TASKS_RUNNING');
      const deadline = Date.now() + identityTimeoutMs;
      const promotion = getDesktopPromotion();
      await promotion.prepareDesktopPromotionStartupScreen(scope, deadline);
      const { userId, operationPermit } =
        await promotion.prepareDesktopPromotionPersonalIdentity(deadline);
      operationPermit();
      await getAuthManagerV2().switchIdentity({ target: 'c', userId });
    });
  }),
  onChanged: identityProcedure.subscription(({ signal }) =>
    eventStream<void>((listener) => {
      const subscriptions = [
        getDesktopPromotionPolicy().onChanged(listener),
        onPromotionChanged(listener),
      ];
      return () => disposeAll(subscriptions);
    }, signal),
  ),
});

/** Serves what the operator of the service offers to users. */
export const operationProcedures = router({ desktopPromotion });
