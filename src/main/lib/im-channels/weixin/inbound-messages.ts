import { t } from '#main/lib/desktop/language.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createChannelInboundEnvelope } from '../framework/plugins/inbound-envelope.ts';
import { detectMimeType, saveMediaToLocal } from '../framework/media/save-media.ts';
import type { ChannelInboundEnvelope, InboundMedia } from '../framework/plugins/inbound-message.ts';
import type { CdnMedia } from './ilink/cdn-media.ts';
import { type IlinkMessage, type MessageItem, MessageItemType } from './ilink/ilink-records.ts';
import { bodyFromItemList, quoteFromItemList } from './inbound-body.ts';

interface Deps {
  cdn: Pick<CdnMedia, 'cdnBaseUrl' | 'downloadAndDecryptBuffer'>;
  mediaDirectory: string;
  log: CategoryLogger;
}

interface Attachment {
  type: InboundMedia['type'];
  media: { encrypt_query_param?: string; full_url?: string };
  aesKey: string;
  fileName?: string;
}

/** Converts the service's messages and downloads their files. */
export class WeixinInboundMessages {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined for a message that holds nothing the agent could answer. */
  async toEnvelope(message: IlinkMessage): Promise<ChannelInboundEnvelope | undefined> {
    const { from_user_id: userId, item_list: items, context_token: contextToken } = message;
    const media: InboundMedia[] = [];
    const notes: string[] = [];
    for (const attachment of items.flatMap(findAttachment)) {
      try {
        media.push(await this.#download(attachment));
      } catch (error) {
        this.#deps.log.warn('Failed to download an attachment', { error: errorMessage(error) });
        notes.push(t('channels.weixin.attachmentLost'));
      }
    }
    const ownText = bodyFromItemList(items.map((item) => ({ ...item, ref_msg: undefined })));
    const quote = quoteFromItemList(items);
    const text = [ownText, ...notes].filter(Boolean).join('\n');
    if (!text && !quote && media.length === 0) return undefined;
    const timestamp = message.create_time_ms ?? Date.now();
    return createChannelInboundEnvelope({
      channelId: 'weixin',
      messageId: message.message_id ?? message.client_id ?? `${userId}:${timestamp}`,
      timestamp,
      conversationId: userId,
      conversationType: 'direct',
      sender: { id: userId, name: nameUser(userId) },
      form: 'typed',
      content: { text, ...(media.length > 0 && { media }) },
      ownText,
      ...(quote && { quotes: [quote] }),
      replyContext: { contextToken },
    });
  }

  async #download({ type, media, aesKey, fileName }: Attachment): Promise<InboundMedia> {
    const { cdn, mediaDirectory } = this.#deps;
    const { encrypt_query_param: reference = '', full_url: fullUrl } = media;
    const label = `inbound ${type}`;
    const bytes = await cdn.downloadAndDecryptBuffer(
      reference,
      aesKey,
      cdn.cdnBaseUrl,
      label,
      fullUrl,
    );
    const mimeType = detectMimeType(bytes, fileName);
    const path = await saveMediaToLocal(mediaDirectory, bytes, { fileName, mimeType });
    return { type, path, mimeType, fileName };
  }
}

/** The service tells no names, so a part of the id keeps the users apart. */
function nameUser(userId: string): string {
  const [localPart = ''] = userId.split('@');
  return t('channels.weixin.user', { id: localPart.slice(-4) });
}

function findAttachment(item: MessageItem): Attachment[] {
  const { type, image_item: image, voice_item: voice, file_item: file, video_item: video } = item;
  switch (type) {
    case MessageItemType.IMAGE:
      return toAttachment('image', image?.media, { hexKey: image?.aeskey });
    case MessageItemType.VOICE:
      // The transcription says it all, and agents cannot play WeChat's voice format.
      return voice?.text ? [] : toAttachment('audio', voice?.media, { fileName: 'voice.silk' });
    case MessageItemType.FILE:
      return toAttachment('file', file?.media, { fileName: file?.file_name });
    case MessageItemType.VIDEO:
      return toAttachment('video', video?.media, { fileName: 'video.mp4' });
    default:
      return [];
  }
}

function toAttachment(
  type: Attachment['type'],
  media: (Attachment['media'] & { aes_key?: string }) | undefined,
  { hexKey, fileName }: { hexKey?: string; fileName?: string },
): Attachment[] {
  if (!media) return [];
  const aesKey = hexKey ? Buffer.from(hexKey, 'hex').toString('base64') : (media.aes_key ?? '');
  return [{ type, media, aesKey, fileName }];
}
