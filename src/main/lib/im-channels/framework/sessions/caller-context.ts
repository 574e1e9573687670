import * as z from 'zod';
import { cutText } from '#shared/cut-text.ts';
import type { ConversationType } from '#shared/im-channels/channels.ts';
import type { ReplyContext } from '../plugins/reply-records.ts';
import type { InboundMessage, InboundSender } from '../plugins/inbound-message.ts';
import { getTypedText } from '../plugins/inbound-envelope.ts';
import { beautifyMentionsForIm } from './mention-texts.ts';

/** Marks a turn as started from a chat platform. The turn carries it from the queue to the reply. */
export interface ImTurnCallerContext extends Record<string, unknown> {
  source: 'im';
  /** The beginning of the message, for status displays. */
  text: string;
  senderName: string;
  /** The platform's id of the sender. Only this user may answer the turn's questions. */
  senderId: string;
  /** The organisation's id of the sender, by which some platforms name who pressed a button. */
  senderStaffId?: string;
  hasImage: boolean;
  hasFile: boolean;
  channelId: string;
  conversationId: string;
  conversationType: ConversationType;
  replyContext?: ReplyContext;
  /** "proactive" for a message that the agent sends into a conversation on its own. */
  deliveryPurpose?: 'proactive';
}

const previewLength = 100;

export function createImTurnCallerContext(
  message: InboundMessage,
  replyContext = message.replyContext,
): ImTurnCallerContext {
  const { channelId, conversationId, conversationType, sender, content } = message;
  const media = content.media ?? [];
  return {
    source: 'im',
    text: cutText(beautifyMentionsForIm(getTypedText(message)), previewLength),
    senderName: sender.name,
    senderId: sender.id,
    senderStaffId: sender.staffId,
    hasImage: media.some(({ type }) => type === 'image'),
    hasFile: media.some(({ type }) => type !== 'image'),
    channelId,
    conversationId,
    conversationType,
    replyContext,
  };
}

const senderSchema = z.object({
  channelId: z.string().min(1),
  senderId: z.string().min(1),
  senderStaffId: z.string().optional(),
});

/** Returns who has sent the message of a turn, or undefined if nobody on a chat platform has. */
export function readSender(
  context: unknown,
): { channelId: string; sender: InboundSender } | undefined {
  const { data } = senderSchema.safeParse(context);
  if (!data) return undefined;
  const { channelId, senderId: id, senderStaffId: staffId } = data;
  return { channelId, sender: { id, name: '', staffId } };
}
