import type { PlatformSendAcknowledgement } from '../../delivery-commands/runtime-delivery-command.ts';
import { splitMarkdown } from '../../framework/platform-adapter/split-message-text.ts';
import { defaultCardTemplateId } from '../cards/ai-card.ts';
import { sendFinalViaAICard } from '../streaming-continuity/final-card.ts';
import type { DeliveryScope } from './delivery-scope.ts';
import {
  sendBySession,
  sendProactiveDM,
  sendProactiveMarkdown,
  type TransportResult,
} from './markdown-transports.ts';
import { usableWebhook } from './reply-context.ts';

/** The platform refuses longer messages. */
const maxMessageBytes = 18_000;

/** Sends a complete text: as a card if the channel prefers cards, and as Markdown otherwise. */
export async function sendText(
  scope: DeliveryScope,
  text: string,
): Promise<PlatformSendAcknowledgement> {
  const { command, config } = scope;
  const mayUseCard = !command.forcePlainText && command.purpose !== 'system';
  if (config.messageType === 'card' && mayUseCard) {
    const templateId = config.cardTemplateId ?? defaultCardTemplateId;
    const card = await sendFinalViaAICard({ ...scope, text, templateId });
    if (card.ok) return { accepted: true, platformMessageId: card.messageId };
  }
  const { logicalMessageId } = command;
  const parts =
    scope.unsentParts.get(logicalMessageId) ??
    splitMarkdown(text, maxMessageBytes, (part) => Buffer.byteLength(part));
  let platformMessageId: string | undefined;
  for (const [index, part] of parts.entries()) {
    const result = await sendMarkdown(scope, part);
    if (!result.ok) {
      // The next attempt goes on from here.
      if (index > 0) scope.unsentParts.set(logicalMessageId, parts.slice(index));
      return { accepted: false, error: result.error };
    }
    platformMessageId ??= result.messageId;
  }
  return { accepted: true, platformMessageId, state: 'sent' };
}

/** Answers through the message's webhook, or sends a message of the robot's own if the webhook refuses. */
async function sendMarkdown(scope: DeliveryScope, markdown: string): Promise<TransportResult> {
  const { context, config, target, robotCode, accessToken, request, log } = scope;
  const webhook = usableWebhook(context, config.endpoints);
  if (webhook) {
    const answered = await sendBySession(webhook, markdown, context, log, request);
    if (answered.ok) return answered;
  }
  return target.type === 'user'
    ? sendProactiveDM(markdown, context, robotCode, accessToken, log, request)
    : sendProactiveMarkdown(target, markdown, { robotCode, accessToken, request });
}
