import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import type {
  InboundMention,
  InboundMessage,
  InboundPart,
} from '../../framework/plugins/inbound-message.ts';
import type { TambloReplyContext } from '../runtime/reply-context.ts';

const text = z.string().optional().catch(undefined);

const contentSchema = z.object({
  downloadCode: text,
  fileName: text,
  /** What the platform understood of a voice message. */
  recognition: text,
  richText: z
    .array(z.object({ text, downloadCode: text }))
    .optional()
    .catch(undefined),
});

const messageSchema = z.object({
  msgId: z.string().min(1),
  msgtype: z.string(),
  createAt: z.coerce.number().catch(() => Date.now()),
  conversationId: z.string().min(1),
  /** "1" is a direct chat with the robot, "2" a group. */
  conversationType: z.string(),
  conversationTitle: text,
  senderId: z.string().min(1),
  senderStaffId: text,
  senderNick: text,
  robotCode: text,
  sessionWebhook: text,
  sessionWebhookExpiredTime: z.number().optional().catch(undefined),
  text: z.object({ content: z.string() }).optional().catch(undefined),
  content: contentSchema.optional().catch(undefined),
  atUsers: z
    .array(z.object({ userId: z.string(), nick: text }))
    .optional()
    .catch(undefined),
});

export type RobotMessage = z.infer<typeof messageSchema>;

/** Downloads a file of a message. Returns an empty path if that fails. */
export type DownloadFile = (downloadCode: string, fileName?: string) => Promise<string>;

export function readRobotMessage(data: string): RobotMessage | undefined {
  return messageSchema.safeParse(parseJson(data)).data;
}

/** Turns a message of the platform into one of the framework. Its files are downloaded. */
export async function toChannelMessage(
  channelId: string,
  message: RobotMessage,
  download: DownloadFile,
): Promise<InboundMessage> {
  const { conversationId, senderId, senderStaffId, senderNick = '' } = message;
  const conversationType = message.conversationType === '1' ? 'direct' : 'group';
  const parts = await readParts(message, download);
  return {
    channelId,
    messageId: message.msgId,
    timestamp: message.createAt,
    conversationId,
    conversationType,
    conversationName: message.conversationTitle,
    sender: { id: senderId, name: senderNick, staffId: senderStaffId },
    // In groups, the robot gets only the messages that mention it.
    form: conversationType === 'group' ? 'mention' : 'typed',
    content: { text: '', parts },
    mentions: message.atUsers?.map((user) => toMention(user, message)),
    replyContext: createReplyContext(message, conversationType === 'direct'),
  };
}

function createReplyContext(message: RobotMessage, isDirect: boolean): TambloReplyContext {
  const { conversationId, senderId, senderStaffId, senderNick, robotCode, sessionWebhook } =
    message;
  return {
    conversationId,
    senderId,
    senderStaffId,
    senderNick,
    isDirect,
    robotCode,
    sessionWebhook,
    sessionWebhookExpiresAt: message.sessionWebhookExpiredTime,
  };
}

function toMention(
  { userId, nick }: { userId: string; nick?: string },
  { robotCode }: RobotMessage,
): InboundMention {
  return { id: userId, name: nick ?? '', ...(userId === robotCode && { isBot: true }) };
}

async function readParts(message: RobotMessage, download: DownloadFile): Promise<InboundPart[]> {
  const { msgtype, content = {} } = message;
  const { downloadCode, fileName, recognition } = content;
  const readFile = async (kind: 'image' | 'audio' | 'video' | 'file'): Promise<InboundPart[]> => {
    const path = downloadCode ? await download(downloadCode, fileName) : '';
    return [{ kind, media: { path, fileName } }];
  };
  switch (msgtype) {
    case 'text':
      return [{ kind: 'text', text: message.text?.content.trim() ?? '' }];
    case 'richText':
      return Promise.all(
        (content.richText ?? []).map(async (part): Promise<InboundPart> => {
          if (!part.downloadCode) return { kind: 'text', text: part.text ?? '' };
          return { kind: 'image', media: { path: await download(part.downloadCode) } };
        }),
      );
    case 'picture':
      return readFile('image');
    case 'audio':
      return recognition ? [{ kind: 'text', text: recognition }] : readFile('audio');
    case 'video':
      return readFile('video');
    case 'file':
      return readFile('file');
    default:
      return [];
  }
}
