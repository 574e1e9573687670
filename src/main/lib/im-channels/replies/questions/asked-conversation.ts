import { t } from '#main/lib/desktop/language.ts';
import type { OutsideApproval } from '#main/lib/security/outside-approval.ts';
import type { ConversationType } from '#shared/im-channels/channels.ts';
import type { PermissionCard } from '../../framework/plugins/channel-plugin.ts';
import type { InboundMessage } from '../../framework/plugins/inbound-message.ts';
import type { ReplyContext } from '../../framework/plugins/reply-records.ts';

/** A conversation that is asked, and who may answer. */
export interface AskedConversation {
  subChatId: string;
  /** Identifies what waits for the answer. */
  toolUseId: string;
  channelId: string;
  conversationId: string;
  conversationType: ConversationType;
  replyContext?: ReplyContext;
  /** The platform's ids of the person who started the turn. In a group, nobody else can answer. */
  askerIds: readonly string[];
}

/** What somebody has answered. */
export interface GivenAnswer {
  /** Can be empty. */
  text: string;
  /** Absent for a press on a card. */
  message?: InboundMessage;
}

export interface PermissionRequest extends AskedConversation, OutsideApproval {
  /** How to answer in words. */
  instruction: string;
}

export function keyOf({
  channelId,
  conversationId,
}: Pick<AskedConversation, 'channelId' | 'conversationId'>): string {
  return JSON.stringify([channelId, conversationId]);
}

/** In a direct conversation, there is only one person who could answer. */
export function mayAnswer(
  { conversationType, askerIds }: AskedConversation,
  userIds: readonly (string | undefined)[],
): boolean {
  if (askerIds.length === 0) return conversationType === 'direct';
  return userIds.some((id) => id !== undefined && askerIds.includes(id));
}

/**
 * Returns whether the message can be meant for a question of the agent. In a group, people also talk to each other, and
 * a suggested reply answers the message below which it stands.
 */
export function isAddressed({ conversationType, form }: InboundMessage): boolean {
  return form === 'mention' || (form === 'typed' && conversationType === 'direct');
}

/** Platforms shorten long quotations. */
const comparedLength = 100;

/** Returns whether the sender replies to another message than the request. A "yes" is meant for what it quotes. */
export function repliesToOther(
  { quotes = [], thread }: InboundMessage,
  asked: AskedConversation | PermissionRequest,
  card: PermissionCard | undefined,
): boolean {
  if (card && thread !== undefined && ![card.activityId, card.thread].includes(thread)) return true;
  if (quotes.length === 0 || !('subject' in asked)) return false;
  // The notice asks for the same answer again.
  const meant = [asked.subject || asked.title, t('channels.permission.tooSoon')].map((text) =>
    toLetters(text).slice(0, comparedLength),
  );
  return !quotes.some((quote) => meant.some((text) => toLetters(quote).includes(text)));
}

/** Leaves out what platforms change in a quotation, such as the marks of code. */
function toLetters(text: string): string {
  return text.replaceAll(/[^\p{L}\p{N}]/gu, '');
}
