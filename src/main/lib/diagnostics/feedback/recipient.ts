import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { feedbackPath, feedbackRecipientSchema } from '#shared/diagnostics/feedback-wire.ts';
import { getFeedbackSubmissionScope } from '../timeline/account-scope.ts';

const timeoutMs = 5000;

/** Returns whether the service keeps feedback on this computer, because nobody has named an address for it. */
export async function feedbackStaysHere(
  endpoint = getFeedbackSubmissionScope().endpoint,
  fetch: NetworkFetch = getNetworkRuntime().getFetch(),
): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(timeoutMs);
    const response = await fetch(new URL(feedbackPath, endpoint), { signal });
    return feedbackRecipientSchema.parse(await response.json()).is_local_only;
  } catch {
    // Other services than that of this computer always have a recipient.
    return false;
  }
}
