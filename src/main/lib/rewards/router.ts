import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { guardCurrentIdentity } from '#main/auth/identity/scope.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import type { ReferralActivation, TaskCompletion } from '#shared/rewards/records.ts';
import { showReferralPage } from './activity-page.ts';
import { getReferralLinks } from './current-links.ts';
import { Referral } from './referral.ts';
import { TaskCenter } from './task-center.ts';
import {
  CloudAccount,
  DailyCreditNoticeClient,
  shouldShowMobileDownloadReward,
} from './user-rewards.ts';

const id = z.string().min(1).max(200);

const newcomerInput = z.object({
  ecommerce: z.boolean(),
  /** Set once the user has linked a shop. */
  shopResult: z.boolean().optional(),
  requestId: id.optional(),
});
type NewcomerInput = z.infer<typeof newcomerInput>;

const referral = new Referral();
const cloudAccount = new CloudAccount();
const taskCenter = new TaskCenter();

async function askForNewcomer(
  claim: boolean,
  { ecommerce, shopResult, requestId }: NewcomerInput,
  signal?: AbortSignal,
) {
  const variant = ecommerce ? 'ecommerce' : 'standard';
  const { identity: _identity, ...benefit } = await referral.getReferralNewcomer(
    claim,
    signal,
    variant,
    shopResult,
    requestId,
  );
  return benefit;
}

const referralProcedures = {
  /** Yields the links by which the pages of the programme bring the user back. */
  onReferralLink: identityProcedure.subscription(({ signal }) =>
    eventStream<ReferralActivation>((listener) => getReferralLinks().listen(listener), signal),
  ),
  hasPersonalBinding: identityProcedure.query(({ signal }) =>
    referral.getReferralPersonalBinding(signal),
  ),
  /** Shows the page of the programme in an element of the calling page until it unsubscribes. */
  embedReferralPage: identityProcedure
    .input(z.object({ slot: z.string().regex(/^[\w-]+$/) }))
    .subscription(async function* ({ ctx, input: { slot }, signal }) {
      if (!ctx.caller || !signal) return;
      const manifest = await referral.getReferralManifest(signal);
      if (!manifest) yield { type: 'unavailable' as const };
      else yield* showReferralPage(manifest, { host: ctx.caller.page, slot }, signal);
    }),
  getNewcomerBenefit: identityProcedure
    .input(newcomerInput)
    .query(({ input, signal }) => askForNewcomer(false, input, signal)),
  claimNewcomerBenefit: identityProcedure
    .input(newcomerInput)
    .mutation(({ input }) => askForNewcomer(true, input)),
  startShopBinding: identityProcedure.mutation(async () => {
    await referral.startReferralShopBinding();
  }),
};

const taskProcedures = {
  listTasks: identityProcedure.query(({ signal }) => taskCenter.listTasks(signal)),
  getTaskPrompt: identityProcedure
    .input(z.object({ taskId: id }))
    .query(({ input, signal }) => taskCenter.readPrompt(input.taskId, signal)),
  /** Yields each time the conversation has carried out its task. */
  onTaskCompleted: identityProcedure
    .input(z.object({ subChatId: id }))
    .subscription(({ input: { subChatId }, signal }) =>
      eventStream<TaskCompletion>(
        (listener) =>
          taskCenter.subscribeTaskCompletion(subChatId, () => !signal?.aborted, listener),
        signal,
      ),
    ),
};

/** Serves what the operator gives users for taking part in something. */
export const rewardProcedures = router({
  ...referralProcedures,
  ...taskProcedures,
  hasMobileDownloadReward: identityProcedure
    .input(z.object({ campaignId: id }))
    .query(({ input }) => shouldShowMobileDownloadReward(input.campaignId, guardCurrentIdentity())),
  /** Has the credits of the day granted. A repeated call on the same day changes nothing. */
  claimDailyCredits: identityProcedure.mutation(() =>
    new DailyCreditNoticeClient().claim({ beforeSend: guardCurrentIdentity() }),
  ),
  /** Authorises the cloud account that the user has linked. */
  authorizeCloudAccount: identityProcedure.mutation(async () => {
    const userId = getAuthManagerV2().getUser()?.id ?? '';
    cloudAccount.capturePersonalIdentity(userId);
    const status = await cloudAccount.getSorvelAccountProfileStatus();
    if (!('uid' in status)) throw new CodedError('IDENTITY_SELECTION_REQUIRED');
    await cloudAccount.reauthorizeCurrentSorvelAccount(userId, status.uid);
  }),
});
