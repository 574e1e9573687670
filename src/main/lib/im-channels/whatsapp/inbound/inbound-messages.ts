import { t } from '#main/lib/desktop/language.ts';
import type { ChannelMediaType } from '#shared/im-channels/channels.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createChannelInboundEnvelope } from '../../framework/plugins/inbound-envelope.ts';
import type {
  ChannelInboundEnvelope,
  InboundMedia,
} from '../../framework/plugins/inbound-message.ts';
import type { WhatsAppAuthFiles } from '../auth/auth-files.ts';
import { persistLidMapping, resolveLinkedSignalUser } from '../auth/lid-mapping.ts';
import {
  isGroupJid,
  isLidJid,
  isPhoneJid,
  normalizeJid,
  parseJid,
  toE164,
  toPhoneJid,
} from '../jids.ts';
import type {
  MessageContent,
  MessageKey,
  WhatsAppLibrary,
  WhatsAppMessage,
  WhatsAppSocket,
} from '../library/whatsapp-library.ts';
import { isAgentMessageId } from '../outbound/outbound-messages.ts';
import type { WhatsAppReplyContext } from './channel-data.ts';
import type { GroupMetadataCache } from './group-metadata-cache.ts';
import { downloadInboundMedia } from './inbound-media.ts';
import { extractMessageText, unwrapMessage } from './message-content.ts';

interface Deps {
  library: WhatsAppLibrary;
  files: WhatsAppAuthFiles;
  authDir: string;
  groups: Pick<GroupMetadataCache, 'get'>;
  mediaDirectory: string;
  /** Returns the addresses of the linked account. */
  getSelfJids: () => readonly string[];
  log: CategoryLogger;
}

/** A user's or group's address that stays the same, and the ones that it is known by. */
interface Address {
  jid: string;
  phoneJid?: string;
  lidJid?: string;
}

const mediaTypes: Readonly<Record<string, ChannelMediaType>> = {
  imageMessage: 'image',
  stickerMessage: 'image',
  videoMessage: 'video',
  ptvMessage: 'video',
  audioMessage: 'audio',
  documentMessage: 'file',
};
/** Status updates, broadcast lists and channels are not conversations. */
const conversationServers = ['s.whatsapp.net', 'c.us', 'lid', 'hosted', 'hosted.lid', 'g.us'];

/** Converts WhatsApp's messages and downloads their files. */
export class WhatsAppInboundMessages {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined for a message that is not meant for the agent, or that it could not answer. */
  async toEnvelope(
    message: WhatsAppMessage,
    socket: WhatsAppSocket,
  ): Promise<ChannelInboundEnvelope | undefined> {
    const { key, pushName, messageTimestamp } = message;
    const remoteJid = normalizeJid(key.remoteJid);
    const { id: messageId } = key;
    if (!remoteJid || !messageId || !message.message || !this.#isForUs(message, remoteJid)) {
      return undefined;
    }
    const content = this.#unwrap(message.message);
    const isDirect = !isGroupJid(remoteJid);
    if (!isDirect && !this.#isAddressed(content)) return undefined;
    const quoted = this.#findQuoted(message, content);
    const media = await this.#download({ ...message, message: content }, socket);
    // A group's file is not meant for the agent until somebody asks about it.
    const quotedMedia = quoted && (await this.#download(quoted, socket));
    const files = [...media.files, ...(quotedMedia?.files ?? [])];
    const fullText = extractMessageText(content);
    const isForwarded = listContexts(content).some((context) => context.isForwarded === true);
    const ownText = isForwarded ? '' : this.#withoutOwnMention(fullText);
    const written = [ownText, ...media.notes, ...(quotedMedia?.notes ?? [])].filter(Boolean);
    const quotes = [quoted ? extractMessageText(quoted.message) : '', isForwarded ? fullText : '']
      .filter(Boolean)
      .map((quote) => t('channels.weixin.quotedMessage', { quote }));
    // A mention alone asks about what it quotes.
    const isQuestion =
      written.length > 0 || files.length > 0 || (fullText !== '' && quotes.length > 0);
    if (!isQuestion) return undefined;

    const chat = isDirect ? await this.#resolve(remoteJid, key.remoteJidAlt) : { jid: remoteJid };
    const sender = isDirect
      ? chat
      : await this.#resolve(normalizeJid(key.participant) ?? remoteJid, key.participantAlt);
    const groupSubject = isDirect ? undefined : (await this.#deps.groups.get(remoteJid))?.subject;
    const replyContext: WhatsAppReplyContext = {
      chatJid: chat.jid,
      senderJid: sender.jid,
      messageId,
      isDirect,
      groupSubject,
      senderE164: toE164(sender.jid),
      chatE164: toE164(chat.jid),
      outboundTarget: remoteJid === chat.jid ? undefined : remoteJid,
      senderPn: sender.phoneJid,
      senderLid: sender.lidJid,
    };
    const { senderE164 } = replyContext;
    return createChannelInboundEnvelope({
      channelId: 'whatsapp',
      messageId,
      timestamp: Number(messageTimestamp) * 1000 || Date.now(),
      conversationId: chat.jid,
      conversationType: isDirect ? 'direct' : 'group',
      conversationName: groupSubject,
      sender: { id: sender.jid, name: pushName || senderE164 || t('channels.whatsapp.user') },
      form: isDirect ? 'typed' : 'mention',
      content: { text: written.join('\n'), ...(files.length > 0 && { media: files }) },
      ownText,
      ...(quotes.length > 0 && { quotes }),
      replyContext,
    });
  }

  /** The account's own messages count only in the conversation with oneself. */
  #isForUs({ key }: WhatsAppMessage, remoteJid: string): boolean {
    if (!conversationServers.includes(parseJid(remoteJid)!.server)) return false;
    if (!key.fromMe) return true;
    return this.#isSelf(remoteJid) && !isAgentMessageId(key.id!);
  }

  /** In a group, the agent answers only those who mention it or reply to it. */
  #isAddressed(content: MessageContent): boolean {
    return listContexts(content).some(({ mentionedJid, participant }) => {
      const addressed = [
        ...(Array.isArray(mentionedJid) ? (mentionedJid as unknown[]) : []),
        participant,
      ];
      return addressed.some((jid) => typeof jid === 'string' && this.#isSelf(jid));
    });
  }

  #isSelf(jid: string): boolean {
    return this.#deps.getSelfJids().some((own) => normalizeJid(own) === normalizeJid(jid));
  }

  /** Returns the message to which the user replies, which can be an old one or from somebody else. */
  #findQuoted(
    { key }: WhatsAppMessage,
    content: MessageContent,
  ): (WhatsAppMessage & { message: MessageContent }) | undefined {
    for (const { quotedMessage, stanzaId, participant } of listContexts(content)) {
      if (!isRecord(quotedMessage)) continue;
      const origin = { remoteJid: key.remoteJid, id: stanzaId, participant } as MessageKey;
      return { key: origin, message: this.#unwrap(quotedMessage) };
    }
    return undefined;
  }

  #unwrap(message: MessageContent): MessageContent {
    return unwrapMessage(message, (it) => this.#deps.library.getMessageContentType(it));
  }

  #withoutOwnMention(text: string): string {
    const users = this.#deps.getSelfJids().flatMap((jid) => parseJid(jid)?.user ?? []);
    return users.reduce((rest, user) => rest.replaceAll(`@${user}`, ''), text).trim();
  }

  /** Prefers the phone number, because WhatsApp writes to the same user under one address or the other. */
  async #resolve(jid: string, alternative: string | null | undefined): Promise<Address> {
    const { files, authDir } = this.#deps;
    const linkedUser = await resolveLinkedSignalUser(files, authDir, jid);
    const linkedJid = linkedUser && (isLidJid(jid) ? toPhoneJid(linkedUser) : `${linkedUser}@lid`);
    const other = normalizeJid(alternative) ?? linkedJid;
    const known = [jid, other].filter((address) => address !== undefined);
    const phoneJid = known.find(isPhoneJid);
    const lidJid = known.find(isLidJid);
    if (!linkedUser && phoneJid && lidJid) {
      await persistLidMapping(files, authDir, lidJid, phoneJid);
    }
    return { jid: phoneJid ?? jid, phoneJid, lidJid };
  }

  async #download(
    message: WhatsAppMessage,
    socket: WhatsAppSocket,
  ): Promise<{ files: InboundMedia[]; notes: string[] }> {
    const [contentType, type] =
      Object.entries(mediaTypes).find(([name]) => isRecord(message.message?.[name])) ?? [];
    if (!contentType || !type) return { files: [], notes: [] };
    const content = message.message![contentType] as Record<string, unknown>;
    const { mimetype, fileName } = content;
    const mimeType = typeof mimetype === 'string' ? mimetype.split(';')[0] : undefined;
    const carrier = { ...message, message: { [contentType]: content } };
    const saved = await downloadInboundMedia(this.#deps, carrier, mimeType, socket);
    if (!saved) return { files: [], notes: [t('channels.whatsapp.attachmentLost')] };
    const name = typeof fileName === 'string' ? fileName : undefined;
    return { files: [{ type, ...saved, fileName: name }], notes: [] };
  }
}

/** Returns what WhatsApp says of a message: whom it mentions, what it quotes, and whether it was forwarded. */
function listContexts(content: MessageContent): Record<string, unknown>[] {
  return Object.values(content).flatMap((part) =>
    isRecord(part) && isRecord(part.contextInfo) ? [part.contextInfo] : [],
  );
}
