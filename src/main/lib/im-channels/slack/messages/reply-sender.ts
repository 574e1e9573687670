import type { WebClient } from '@slack/web-api';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  ChannelSendResult,
  SendReplyParams,
} from '../../framework/platform-adapter/send-reply.ts';
import { assertDeliverableFile } from '../../framework/media/deliverable-files.ts';
import { readReplyContext, type SlackReplyContext } from '../conversations.ts';
import type { ChosenReplies } from './block-kit.ts';
import { uploadFile } from './file-upload.ts';
import { LiveUpdatePacer } from './live-update-pacer.ts';
import { changeReaction } from './reactions.ts';
import { ReplyMessages } from './reply-messages.ts';

const rememberedReplies = 200;

interface Options {
  webClient: WebClient;
  logger: CategoryLogger;
  /** Sends the bytes of files. */
  fetch?: typeof globalThis.fetch;
  /** Returns the real path of a file that may leave the computer, and throws for any other. */
  assertDeliverable?: (file: string, params: SendReplyParams) => Promise<string>;
  /** Ends waiting for the rate limit. */
  signal?: AbortSignal;
  /** By conversations and lane. A finished reply is remembered, because its sender can repeat it. */
  replies?: Map<string, ReplyMessages>;
  chosen?: ChosenReplies;
}

export type SlackReplySender = ReturnType<typeof createSlackReplySender>;

/** Sends replies, and brings those that grow up to date. Failures are results. */
export function createSlackReplySender(options: Options) {
  const { webClient: client, logger, fetch = globalThis.fetch, signal, chosen } = options;
  const { assertDeliverable = assertOwnFile, replies = new Map<string, ReplyMessages>() } = options;
  const connection = { client, logger, signal, chosen };
  const pacer = new LiveUpdatePacer();

  function openReply(params: SendReplyParams, context: SlackReplyContext): ReplyMessages {
    const name = params.lane ?? params.idempotencyKey ?? '';
    const { conversationId, sourceSubChatId } = params;
    const key = toPrefix(context.channelId, conversationId, sourceSubChatId) + name;
    const reply = (name && replies.get(key)) || new ReplyMessages(connection, context);
    Object.assign(reply.connection, connection);
    replies.delete(key);
    if (name) replies.set(key, reply);
    const [oldest] = replies.keys();
    if (replies.size > rememberedReplies) replies.delete(oldest!);
    return reply;
  }

  async function sendFile(
    { path, name }: { path: string; name: string },
    params: SendReplyParams,
    context: SlackReplyContext,
    { uncertainFiles: uncertain }: ReplyMessages,
  ): Promise<'sent'> {
    const deliverable = await assertDeliverable(path, params);
    await uploadFile({ client, fetch, uncertain }, { path: deliverable, name }, context);
    return 'sent';
  }

  return {
    async send(params: SendReplyParams): Promise<ChannelSendResult> {
      const context = readReplyContext(params.replyContext);
      if (!context) return { ok: false, error: 'slack_reply_context_missing' };
      const reply = openReply(params, context);
      try {
        const isLive = params.isStreaming && !params.isFinal;
        reply.isFinished ||= !isLive;
        if (isLive && reply.isStarted) {
          const isAdmitted = await pacer.admit(signal);
          // The whole answer must not be replaced by an earlier state of it.
          if (!isAdmitted || reply.isFinished) return { ok: true };
        }
        const sent = await reply.show(params.text);
        if (!sent.ok) return sent;
        const { media = [] } = params;
        if (isLive || media.length === 0) return { ok: true, messageId: sent.id };
        const send = (file: { path: string; name: string }) =>
          sendFile(file, params, context, reply);
        return await reply.files.send(media, sent.id, send, logger);
      } catch (error) {
        return { ok: false, error: errorMessage(error) };
      }
    },
    addReaction: (channel: string, timestamp: string, name: string) =>
      changeReaction('add', { channel, timestamp, name }, { client, logger }),
    removeReaction: (channel: string, timestamp: string, name: string) =>
      changeReaction('remove', { channel, timestamp, name }, { client, logger }),
    /** Makes the next update from an agent conversation a new message. */
    resetStreamingState(channel: string, conversation: string, subChatId?: string): void {
      const prefix = toPrefix(channel, conversation, subChatId);
      for (const key of replies.keys()) if (key.startsWith(prefix)) replies.delete(key);
    },
    clearAllStreamingState: () => replies.clear(),
  };
}

function toPrefix(channel: string, conversation: string, subChatId = ''): string {
  return `${channel} ${conversation} ${subChatId} `;
}

function assertOwnFile(file: string, { sourceSubChatId: subChatId }: SendReplyParams) {
  return assertDeliverableFile(file, { subChatId, channelId: 'slack' });
}
