import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { t } from '#main/lib/desktop/language.ts';
import { createChannelInboundEnvelope } from '../../framework/plugins/inbound-envelope.ts';
import type {
  ChannelInboundEnvelope,
  InboundMedia,
} from '../../framework/plugins/inbound-message.ts';
import type { WsFrame } from './bot-client.ts';
import type { DownloadMedia, WecomInboundMedia } from './inbound-media.ts';
import type { WecomReplyContext } from './reply-context.ts';

interface Deps {
  media: WecomInboundMedia;
  download: DownloadMedia;
  resolveUserName: (userId: string) => Promise<string | undefined>;
}

// A field of an unexpected form is left out, because the rest of the message can still be answered.
const textSchema = z.object({ content: z.string() }).optional().catch(undefined);
const fileSchema = z
  .object({ url: z.string(), aeskey: z.string().optional().catch(undefined) })
  .optional()
  .catch(undefined);
const contentSchema = z.object({
  text: textSchema,
  /** Holds the transcription. */
  voice: textSchema,
  image: fileSchema,
  file: fileSchema,
  video: fileSchema,
  mixed: z
    .object({ msg_item: z.array(z.object({ text: textSchema, image: fileSchema })) })
    .optional()
    .catch(undefined),
});
const messageSchema = contentSchema.extend({
  msgid: z.string().min(1),
  chatid: z.string().optional().catch(undefined),
  chattype: z.enum(['single', 'group']).catch('single'),
  from: z.object({ userid: z.string().min(1) }),
  /** In seconds. */
  create_time: z.number().optional().catch(undefined),
  quote: contentSchema.optional().catch(undefined),
});

type Content = z.infer<typeof contentSchema>;
type File = NonNullable<z.infer<typeof fileSchema>>;

/** Converts the frames of messages and downloads their files. */
export class WecomInboundMessages {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined for a message that holds nothing the agent could answer. Throws if its form is unknown. */
  async toEnvelope({ body, headers }: WsFrame): Promise<ChannelInboundEnvelope | undefined> {
    const message = messageSchema.parse(body);
    const { msgid: messageId, from, chatid: chatId, chattype, quote } = message;
    const { userid: userId } = from;
    const isGroup = chattype === 'group' && Boolean(chatId);
    // In groups, a file reaches the bot only with a message that quotes it.
    const files = listFiles(quote ? [message, quote] : [message]);
    const [media, name] = await Promise.all([
      this.#saveMedia(files),
      this.#deps.resolveUserName(userId),
    ]);
    const written = readText(message);
    const ownText = isGroup ? withoutMention(written) : written;
    const quoted = quote && describeQuote(quote);
    const text = [ownText];
    const isIncomplete = media.length < Object.values(files).flat().length;
    if (isIncomplete) text.push(t('channels.weixin.attachmentLost'));
    const content = text.filter(Boolean).join('\n');
    if (!content && !quoted && media.length === 0) return undefined;
    const replyContext: WecomReplyContext = {
      ...(isGroup && { chatId }),
      fromUserId: userId,
      _wsFrame: { headers: { req_id: headers.req_id } },
      _streamId: randomUUID(),
    };
    return createChannelInboundEnvelope({
      channelId: 'wecom-bot',
      messageId,
      timestamp: message.create_time ? message.create_time * 1000 : Date.now(),
      conversationId: isGroup ? chatId! : userId,
      conversationType: isGroup ? 'group' : 'direct',
      conversationName: isGroup ? nameGroup(chatId!) : undefined,
      sender: { id: userId, name: name ?? userId, staffId: userId },
      // In groups, only messages to the bot reach it.
      form: isGroup ? 'mention' : 'typed',
      content: { text: content, ...(media.length > 0 && { media }) },
      ownText,
      ...(quoted && { quotes: [quoted] }),
      replyContext,
    });
  }

  async #saveMedia({
    images,
    files,
    videos,
  }: ReturnType<typeof listFiles>): Promise<InboundMedia[]> {
    const { media, download } = this.#deps;
    const saved = await Promise.all([
      media.downloadAndSaveImages(...toDownload(images), download),
      media.downloadAndSaveFiles(...toDownload(files), download),
      media.downloadAndSaveVideos(...toDownload(videos), download),
    ]);
    const types = ['image', 'file', 'video'] as const;
    return types.flatMap((type, index) => saved[index]!.map((file) => ({ type, ...file })));
  }
}

function toDownload(
  files: readonly File[],
): [urls: string[], parameters: Map<string, string | undefined>] {
  const parameters = new Map(files.map(({ url, aeskey }) => [url, aeskey]));
  return [[...parameters.keys()], parameters];
}

function readText({ text, voice, mixed }: Content): string {
  const parts = [text, voice, ...(mixed?.msg_item.map((item) => item.text) ?? [])];
  return parts
    .map((part) => part?.content ?? '')
    .filter(Boolean)
    .join('\n');
}

function listFiles(contents: readonly Content[]): Record<'images' | 'files' | 'videos', File[]> {
  return {
    images: contents.flatMap(({ image, mixed }) => [
      ...(image ? [image] : []),
      ...(mixed?.msg_item.flatMap((item) => item.image ?? []) ?? []),
    ]),
    files: contents.flatMap(({ file }) => file ?? []),
    videos: contents.flatMap(({ video }) => video ?? []),
  };
}

/** WeCom does not tell the names of groups, and the name of whoever writes would change with each message. */
function nameGroup(chatId: string): string {
  return t('channels.wecomBot.group', { id: chatId.slice(-4) });
}

function describeQuote(quote: Content): string {
  const text = readText(quote);
  return text && t('channels.weixin.quotedMessage', { quote: text });
}

/** In groups, messages to the bot begin with its name. */
function withoutMention(text: string): string {
  return text.replace(/^@\S+\s+/, '');
}
