import type { WebClient } from '@slack/web-api';
import { t } from '#main/lib/desktop/language.ts';
import type { ChannelRuntimeContext } from '../../framework/plugins/channel-plugin.ts';
import type {
  InboundContent,
  InboundMedia,
  InboundMessage,
} from '../../framework/plugins/inbound-message.ts';
import { buildConversationId, isDirectChannel, type SlackReplyContext } from '../conversations.ts';
import { collectSlackErrorDetails } from '../messages/error-details.ts';
import { resolveSlackChannelName, resolveSlackUserName } from '../messages/names.ts';
import { downloadSlackFile } from './file-download.ts';
import type { SlackFile, SlackMessage } from './incoming-events.ts';
import { mentionsUser, readMessageText } from './message-text.ts';

export interface SlackBot {
  teamId: string;
  botUserId: string;
  botToken: string;
}

/** What a user has written, sent with a command or chosen with a button. */
export type WrittenMessage = Pick<SlackMessage, 'channel' | 'user' | 'text' | 'ts' | 'thread_ts'> &
  Partial<Pick<SlackMessage, 'channel_type' | 'files' | 'attachments'>>;

/** Turns Slack's messages into those that the agent reads. */
export class SlackMessageReader {
  readonly #context: ChannelRuntimeContext;
  readonly #client: WebClient;
  readonly #bot: SlackBot;

  constructor(context: ChannelRuntimeContext, client: WebClient, bot: SlackBot) {
    this.#context = context;
    this.#client = client;
    this.#bot = bot;
  }

  async read(message: WrittenMessage): Promise<InboundMessage> {
    const { channel, channel_type: type, user, ts } = message;
    const { log, channelId } = this.#context;
    const { teamId, botUserId } = this.#bot;
    const isDirect = type === 'im' || channel.startsWith('D');
    const threadTs = message.thread_ts ?? (isThreaded(message) ? ts : undefined);
    const resolveName = (id: string) => resolveSlackUserName(this.#client, id, log);
    const forwarded = (message.attachments ?? []).filter((it) => it.is_share === true && it.text);
    const [name, conversationName, { text, mentions }, files, ...quotes] = await Promise.all([
      resolveName(user),
      resolveSlackChannelName(this.#client, channel, log),
      readMessageText(message.text, botUserId, resolveName),
      this.#download(message.files ?? []),
      ...forwarded.map(async ({ author_name: author, text: raw }) => {
        const quote = await readMessageText(raw, botUserId, resolveName);
        return t('channels.weixin.quotedMessage', { quote: `${author}: ${quote.text}` });
      }),
    ]);
    const replyContext: SlackReplyContext = {
      teamId,
      channelId: channel,
      messageTs: ts,
      ...(threadTs && { threadTs }),
    };
    return {
      channelId,
      conversationId: this.getConversationId(message),
      conversationType: isDirect ? 'direct' : 'group',
      conversationName:
        isThreaded(message) && conversationName ? `#${conversationName}` : conversationName,
      sender: { id: user, name },
      form: mentionsUser(message.text, botUserId) ? 'mention' : 'typed',
      content: toContent(text, files),
      ownText: text,
      ...(quotes.length > 0 && { quotes }),
      ...(!isThreaded(message) && { thread: message.thread_ts }),
      messageId: toMessageId(message),
      timestamp: Math.round(Number(ts) * 1000) || Date.now(),
      replyContext,
      mentions,
      context: { teamId, ...(type && { channelType: type }), ...(threadTs && { threadTs }) },
    };
  }

  getConversationId(message: WrittenMessage): string {
    const threadTs = isThreaded(message) ? (message.thread_ts ?? message.ts) : undefined;
    return buildConversationId(this.#bot.teamId, message.channel, threadTs);
  }

  /** Returns the names of the files that cannot be read in their places. */
  #download(files: SlackFile[]): Promise<(InboundMedia | string)[]> {
    const { mediaDirectory, fetch, log } = this.#context;
    return Promise.all(
      files.map(async (file) => {
        try {
          const { botToken } = this.#bot;
          return await downloadSlackFile(file, mediaDirectory, { fetch, botToken });
        } catch (error) {
          log.warn('Failed to download a Slack file', { details: collectSlackErrorDetails(error) });
          return file.name ?? file.id;
        }
      }),
    );
  }
}

/** A timestamp is unique only within its channel. */
export function toMessageId({ channel, ts }: Pick<SlackMessage, 'channel' | 'ts'>): string {
  return `${channel}:${ts}`;
}

/** The agent is told about files that it cannot see. */
function toContent(text: string, files: (InboundMedia | string)[]): InboundContent {
  const media = files.filter((file) => typeof file !== 'string');
  const missing = files.filter((file) => typeof file === 'string');
  const lines = missing.map((name) => t('channels.inbound.file', { name }));
  return {
    text: [text, ...lines].filter(Boolean).join('\n'),
    ...(media.length > 0 && { media }),
  };
}

/** In channels, the agent answers in threads. Between a few people, it answers in the conversation itself. */
function isThreaded({ channel, channel_type: type }: WrittenMessage): boolean {
  return !isDirectChannel(channel, type);
}
