import type {
  RemoteFeedbackStatus,
  SubmitRemoteFeedback,
} from '#main/lib/device-sync/mobile-remote/frames/interactions/remote-feedback.ts';
import { findLatestSubChatId } from '#main/lib/device-sync/mobile-remote/session-logs.ts';
import type { FeedbackDeliveryState } from '#shared/diagnostics/feedback-timeline.ts';
import { getFeedbackSubmissionScope } from '../timeline/account-scope.ts';
import { getFeedbackDeliveryService } from './deliveries.ts';
import { type FeedbackPackages, getFeedbackPackages } from './packages.ts';
import type { FeedbackSubmissionService } from './submission-service.ts';
import { FeedbackSubmissionError } from './types.ts';

interface Deps {
  packages: () => Pick<FeedbackPackages, 'create' | 'discard' | 'submit'>;
  deliveries: () => Pick<FeedbackSubmissionService, 'getDeliveryItem'>;
  getAccountKey: () => string;
}

const applicationDeps: Deps = {
  packages: getFeedbackPackages,
  deliveries: getFeedbackDeliveryService,
  getAccountKey: () => getFeedbackSubmissionScope().accountScope,
};

/** What the phone learns of a delivery that does not go on by itself. */
const ends: Partial<Record<FeedbackDeliveryState, RemoteFeedbackStatus['state']>> = {
  completed: 'completed',
  'needs-attention': 'failed',
  expired: 'failed',
};

/** Submits what the user writes on a phone. A repeated request sends nothing again. */
export function createPhoneFeedback({
  packages,
  deliveries,
  getAccountKey,
}: Deps = applicationDeps): SubmitRemoteFeedback {
  return async (chatId, { requestId, description, includesLog }, publish) => {
    const accountKey = getAccountKey();
    const find = () => deliveries().getDeliveryItem(requestId);
    if (!(await find())) {
      publish({ requestId, state: 'preparing' });
      const subChatId = findLatestSubChatId(chatId);
      const conversation = subChatId === undefined ? undefined : { chatId, subChatId };
      const collected = includesLog
        ? await packages().create({ description, conversation })
        : undefined;
      const request = { accountKey, description, packageId: collected?.packageId, screenshots: [] };
      const facts = { source: 'phone', ...(subChatId && { sessionId: subChatId }) };
      const result = await packages().submit({ ...request, facts }, requestId);
      if (!result.success) {
        if (collected) await packages().discard(collected.packageId);
        // The phone may have sent it again while the data was collected.
        if (!(await find())) throw new FeedbackSubmissionError(result.message, requestId);
      }
    }
    const { state = 'queued', isLocalOnly } = (await find()) ?? {};
    publish({ requestId, state: ends[state] ?? 'uploading', isLocalOnly });
  };
}
