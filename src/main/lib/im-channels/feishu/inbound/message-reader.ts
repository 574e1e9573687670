import { t } from '#main/lib/desktop/language.ts';
import type { InboundMedia, InboundMessage } from '../../framework/plugins/inbound-message.ts';
import type { FeishuAnswer, FeishuApi } from '../api/feishu-api.ts';
import type { FeishuBot } from '../api/bot-info.ts';
import { downloadMedia } from '../api/media-download.ts';
import type { FeishuUserNames } from '../api/user-names.ts';
import { normalize } from '../connection/sdk.ts';
import type { FeishuReplyContext } from '../replies/reply-route.ts';

export type FeishuMessageEvent = Parameters<typeof normalize>[0];
type NormalizedMessage = Awaited<ReturnType<typeof normalize>>;
type Resource = NormalizedMessage['resources'][number];
type FetchedMessage = Awaited<
  ReturnType<NonNullable<Parameters<typeof normalize>[1]['fetchSubMessages']>>
>[number];

interface Deps {
  channelId: string;
  api: FeishuApi;
  userNames: FeishuUserNames;
  getBot: () => Promise<FeishuBot | null>;
  mediaDirectory: string;
}

/** Turns the platform's messages into those that the agent reads. */
export class FeishuMessageReader {
  readonly #deps: Deps;
  readonly #chatNames = new Map<string, string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined for a message that is not meant for the robot. */
  async read(event: FeishuMessageEvent): Promise<InboundMessage | undefined> {
    if (event.sender.sender_type !== 'user') return undefined;
    const { channelId, userNames, getBot } = this.#deps;
    const bot = await getBot();
    const message = await normalize(event, {
      botIdentity: { openId: bot?.open_id ?? '', name: bot?.app_name ?? '' },
      fetchSubMessages: (messageId) => this.#fetchMessages(messageId),
    });
    const isDirect = message.chatType === 'p2p';
    // While the robot's own id is unknown, any mention can be meant for it.
    const isMentioned = bot?.open_id ? message.mentionedBot : message.mentions.length > 0;
    if (!isDirect && !isMentioned) return undefined;
    const { messageId, chatId, senderId } = message;
    const replyContext: FeishuReplyContext = { chatId, messageId };
    const own = await this.#readContent(message);
    const quoted = await this.#readQuoted(message);
    const quote = quoted?.text && t('channels.weixin.quotedMessage', { quote: quoted.text });
    const media = [...(own.media ?? []), ...(quoted?.media ?? [])];
    return {
      channelId,
      conversationId: chatId,
      conversationType: isDirect ? 'direct' : 'group',
      conversationName: isDirect ? undefined : await this.#getChatName(chatId),
      sender: { id: senderId, name: (await userNames.get(senderId)) ?? senderId.slice(-8) },
      form: message.mentionedBot ? 'mention' : 'typed',
      content: { text: own.text, ...(media.length > 0 && { media }) },
      ...(quote && { quotes: [quote] }),
      messageId,
      timestamp: message.createTime || Date.now(),
      replyContext,
      mentions: message.mentions.map(({ openId = '', name = '', isBot }) => ({
        id: openId,
        name,
        isBot,
      })),
    };
  }

  async #readContent({
    messageId,
    content,
    resources,
  }: NormalizedMessage): Promise<InboundMessage['content']> {
    let text = content;
    const media: InboundMedia[] = [];
    for (const resource of resources) {
      const item = await this.#download(messageId, resource);
      if (item) media.push(item);
      text = replaceReference(text, resource, item ? '' : describeMissing(resource));
    }
    return { text: text.trim(), ...(media.length > 0 && { media }) };
  }

  /**
   * Returns the message to which the user replies, unless it is the robot's own. In groups, a file cannot mention the
   * robot, so questions about it are replies to it.
   */
  async #readQuoted({
    replyToMessageId: messageId,
    chatId,
  }: NormalizedMessage): Promise<InboundMessage['content'] | undefined> {
    if (!messageId) return undefined;
    const { api } = this.#deps;
    const fetchSubMessages = (id: string) => this.#fetchMessages(id);
    try {
      const [found] = await fetchSubMessages(messageId);
      const { msg_type: type, body, mentions, sender } = found ?? {};
      if (!type || !body?.content || sender?.id === api.credentials.app_id) return undefined;
      const message = {
        message_id: messageId,
        chat_id: chatId,
        chat_type: 'group' as const,
        message_type: type,
        content: body.content,
        mentions,
      };
      const event = { sender: { sender_id: {} }, message };
      const botIdentity = { openId: '', name: '' };
      return await this.#readContent(await normalize(event, { botIdentity, fetchSubMessages }));
    } catch (error) {
      api.log.debug('Failed to read a quoted message', error);
      return undefined;
    }
  }

  async #download(
    messageId: string,
    { type, fileKey, fileName }: Resource,
  ): Promise<InboundMedia | undefined> {
    // The platform does not hand out the pictures of stickers.
    if (type === 'sticker') return undefined;
    const file = await downloadMedia(this.#deps.api, messageId, fileKey, {
      directory: this.#deps.mediaDirectory,
      type: type === 'image' ? 'image' : 'file',
      fileName,
    });
    return file ? { type, fileName, ...file } : undefined;
  }

  async #getChatName(chatId: string): Promise<string | undefined> {
    const known = this.#chatNames.get(chatId);
    if (known) return known;
    try {
      const response = await this.#deps.api.call(`/im/v1/chats/${encodeURIComponent(chatId)}`);
      const { data } = (await response.json()) as FeishuAnswer<{ name?: string }>;
      if (data?.name) this.#chatNames.set(chatId, data.name);
      return data?.name;
    } catch (error) {
      this.#deps.api.log.debug('Failed to read the name of a chat', error);
      return undefined;
    }
  }

  /** Returns the message, and after a forwarded conversation its messages. */
  async #fetchMessages(messageId: string): Promise<FetchedMessage[]> {
    const response = await this.#deps.api.call(`/im/v1/messages/${encodeURIComponent(messageId)}`);
    const { data } = (await response.json()) as FeishuAnswer<{ items?: FetchedMessage[] }>;
    return data?.items ?? [];
  }
}

/** The text refers to a file by a picture link or by an element with the file's key. */
function replaceReference(text: string, { fileKey }: Resource, replacement: string): string {
  const key = fileKey.replaceAll(/\W/g, String.raw`\$&`);
  const reference = String.raw`!\[image\]\(${key}\)|<\w+ key="${key}"(?: \w+="[^"]*")*\/>`;
  return text.replace(new RegExp(reference), () => replacement);
}

function describeMissing({ type, fileName }: Resource): string {
  if (type === 'sticker') return '[sticker]';
  return `[${type}${fileName ? ` "${fileName}"` : ''}: could not be downloaded]`;
}
