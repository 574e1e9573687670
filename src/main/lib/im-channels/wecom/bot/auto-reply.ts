import { t } from '#main/lib/desktop/language.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type AutoReplyContext,
  formatElapsed,
  quoteMessage,
} from '../../framework/platform-adapter/auto-reply.ts';
import type {
  AutoReplyState,
  PendingMessageSummary,
} from '../../framework/plugins/reply-records.ts';
import { toBotError, type WecomBotClient } from './bot-client.ts';
import { readReplyContext } from './reply-context.ts';

interface Deps {
  getActiveClient: () => WecomBotClient | undefined;
  log: CategoryLogger;
}

/** Shows in the stream of the coming answer that the agent is busy. Returns whether it is shown. */
export async function sendAutoReply(
  { inboundMessage, ...state }: AutoReplyContext,
  { getActiveClient, log }: Deps,
): Promise<boolean> {
  const client = getActiveClient();
  const { conversationId, frame, streamId } = readReplyContext(inboundMessage.replyContext);
  if (!client || !conversationId || !frame || !streamId) return false;
  try {
    await client.replyStream(frame, streamId, formatAutoReply(state), false);
    return true;
  } catch (error) {
    log.warn('Failed to send the automatic reply', { error: toBotError(error).message });
    return false;
  }
}

/** Unlike on other platforms, the text names the senders, because many can write to the bot in a group. */
export function formatAutoReply({ status, currentTask, pendingMessages }: AutoReplyState): string {
  if (status === 'processing') return t('channels.wecomBot.processingEllipsis');
  const blocks = [t('channels.autoReply.queued')];
  if (currentTask) {
    const elapsed = formatElapsed(currentTask.elapsedSeconds);
    blocks.push(`${t('channels.autoReply.currentTask')} ${describe(currentTask)} (${elapsed})`);
  }
  if (pendingMessages.length > 0) {
    const messages = pendingMessages.map((message) => `- ${describe(message)}`);
    blocks.push(t('channels.autoReply.pending'), ...messages);
  }
  return [...blocks, '---', t('channels.autoReply.stopHint')].join('\n\n');
}

function describe(message: PendingMessageSummary): string {
  const { senderName } = message;
  return senderName ? `${senderName}: ${quoteMessage(message)}` : quoteMessage(message);
}
