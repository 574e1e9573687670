import { t } from '#main/lib/desktop/language.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  readWelcomeState,
  writeWelcomeState,
} from '../../framework/configuration/welcome-state.ts';
import type { ChannelStateStore } from '../../framework/plugins/channel-plugin.ts';
import { createTextFinalMessageRequest } from '../../framework/platform-adapter/message-requests.ts';
import type {
  DeliveryOutcome,
  FinalMessageRequest,
} from '../../framework/plugins/reply-records.ts';

interface Sender {
  sendFinal(request: FinalMessageRequest): Promise<DeliveryOutcome>;
}

/** Greets an employee in the direct chat with the robot, once. */
export async function sendWelcomeMessage(
  staffId: string,
  robotCode: string,
  log: CategoryLogger,
  sender: Sender,
  state: ChannelStateStore,
): Promise<void> {
  if (readWelcomeState(state, staffId)?.status === 'sent') return;
  const key = `dorpa-welcome:${staffId}`;
  const replyContext = {
    conversationId: staffId,
    senderId: staffId,
    senderStaffId: staffId,
    isDirect: true,
    robotCode,
  };
  try {
    const outcome = await sender.sendFinal(
      createTextFinalMessageRequest({
        channelId: 'dorpa',
        conversationId: staffId,
        conversationType: 'direct',
        replyContext,
        text: t('channels.dorpa.welcome'),
        format: 'markdown',
        logicalMessageId: key,
        idempotencyKey: key,
        deliveryHints: { forcePlainText: true, purpose: 'system' },
      }),
    );
    if (outcome.status === 'sent') {
      writeWelcomeState(state, staffId, { status: 'sent', attempts: 1, updatedAt: Date.now() });
      log.info('Dorpa welcome message sent');
      return;
    }
    const { status, error } = outcome;
    log.warn('Failed to send dorpa welcome message', { status, error: error?.message });
  } catch (error) {
    log.warn('Failed to send dorpa welcome message', error);
  }
}
