import { isRecord } from '#shared/json.ts';
import type { StoredChannelContext } from '../../framework/plugins/channel-plugin.ts';
import type { InboundMessage } from '../../framework/plugins/inbound-message.ts';

/** Where a reply goes, and whom it answers. */
export interface WhatsAppReplyContext extends Record<string, unknown> {
  chatJid: string;
  senderJid: string;
  /** Empty if the chat knows no message. */
  messageId: string;
  isDirect: boolean;
  groupSubject?: string;
  senderE164?: string;
  chatE164?: string;
  /** The address that replies are sent to, if it is not `chatJid`. */
  outboundTarget?: string;
  /** The sender's addresses with and without the phone number. */
  senderPn?: string;
  senderLid?: string;
}

const channelKey = 'whatsapp';
const optionalFields = [
  'groupSubject',
  'senderE164',
  'chatE164',
  'outboundTarget',
  'senderPn',
  'senderLid',
] as const;

/** Returns undefined if the context is not one of WhatsApp's. */
export function readReplyContext(context: unknown): WhatsAppReplyContext | undefined {
  const isOurs = isRecord(context) && typeof context.chatJid === 'string' && context.chatJid !== '';
  return isOurs ? (context as WhatsAppReplyContext) : undefined;
}

/** Returns what the chat keeps of its conversation. */
export function buildChannelData({
  channelId,
  replyContext,
}: Pick<InboundMessage, 'channelId' | 'replyContext'>):
  | { key: string; data: Record<string, unknown> }
  | undefined {
  const context = readReplyContext(replyContext);
  if (channelId !== channelKey || !context) return undefined;
  const { chatJid, senderJid, isDirect, messageId } = context;
  const optional = { ...pickTexts(context), ...(messageId && { messageId }) };
  const data = { chatJid, senderJid, isDirect, lastUpdatedAt: Date.now(), ...optional };
  return { key: channelKey, data };
}

/** Returns the way to a conversation again, if the chat has kept it. */
export function buildReplyContextFromExt(
  stored: StoredChannelContext,
): WhatsAppReplyContext | undefined {
  const { imConversationId, conversationType, fromId, subjectName } = stored;
  if (!imConversationId) return undefined;
  const data = getStoredWhatsAppData(stored);
  const chatJid = data.chatJid ?? imConversationId;
  return {
    ...(subjectName && { groupSubject: subjectName }),
    ...pickTexts(data),
    chatJid,
    senderJid: data.senderJid ?? (fromId || chatJid),
    messageId: data.messageId ?? '',
    isDirect: conversationType === 'direct',
  };
}

function getStoredWhatsAppData({
  channelData,
}: StoredChannelContext): Partial<Record<string, string>> {
  const data = channelData?.[channelKey];
  const texts = Object.entries(isRecord(data) ? data : {}).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  );
  return Object.fromEntries(texts);
}

function pickTexts(record: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    optionalFields.filter((name) => record[name]).map((name) => [name, record[name]]),
  );
}
