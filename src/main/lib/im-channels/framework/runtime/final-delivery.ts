import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { failedOutcome, validateDeliveryOutcome } from '../platform-adapter/delivery-outcome.ts';
import type { DeliveryOutcome, FinalMessageRequest } from '../plugins/reply-records.ts';
import type { ChannelPluginDefinition } from '../plugins/channel-plugin.ts';

interface Delivery {
  plugin: ChannelPluginDefinition | null;
  run: (work: () => Promise<DeliveryOutcome>) => Promise<DeliveryOutcome>;
  log: CategoryLogger;
}

/** Hands a message to the channel's plugin. Whatever goes wrong becomes a failed outcome. */
export async function deliverFinal(
  request: FinalMessageRequest,
  { plugin, run, log }: Delivery,
): Promise<DeliveryOutcome> {
  const { channelId } = request.target;
  if (!plugin) {
    return failedOutcome('CHANNEL_NOT_REGISTERED', `Unknown channel: ${channelId}`, {
      retryable: false,
    });
  }
  try {
    const outcome = await run(async () => plugin.message.adapter.sendFinal(request));
    const issues = validateDeliveryOutcome(outcome);
    if (issues.length === 0) return outcome;
    const codes = issues.map(({ code }) => code);
    log.warn('A channel reported a malformed delivery outcome', { channelId, codes });
    // The message may have arrived, so it is not sent again.
    return failedOutcome('INVALID_DELIVERY_OUTCOME', codes.join(', '), { retryable: false });
  } catch (error) {
    log.warn('Failed to deliver a message', { channelId, error: errorMessage(error) });
    return failedOutcome(errorCode(error) ?? 'CHANNEL_SEND_FAILED', errorMessage(error));
  }
}
