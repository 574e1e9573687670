import { randomUUID } from 'node:crypto';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { RecentResults } from '../../framework/platform-adapter/recent-results.ts';
import { renderPortableRichText } from '../../framework/platform-adapter/render-rich-text.ts';
import { splitMarkdown } from '../../framework/platform-adapter/split-message-text.ts';
import type { assertDeliverableFile } from '../../framework/media/deliverable-files.ts';
import type {
  DeliveryOutcome,
  DeliveryReceipt,
  FinalMessageRequest,
  MediaPresentationItem,
  Presentation,
} from '../../framework/plugins/reply-records.ts';
import { toWeixinPayload, type WeixinPayload } from '../../weixin/payload.ts';
import { readReplyContext } from '../inbound/channel-data.ts';
import { normalizeJid } from '../jids.ts';
import type { SendOptions } from '../library/whatsapp-library.ts';
import { buildMediaContent, readOutboundMedia } from './media-content.ts';
import { createMessageId, type OutboundMessages, type OutboundRoute } from './outbound-messages.ts';
import { isRetryableSendError } from './send-errors.ts';

type PartOutcome = NonNullable<DeliveryOutcome['parts']>[number];

interface Deps {
  messages: Pick<OutboundMessages, 'sendTrackedMessage'>;
  /** The most characters that a message may have. */
  chunkLimit: number;
  /** Returns the addresses of the linked account. */
  getSelfJids: () => readonly string[];
  /** Returns the real path of a file that may leave this computer, and throws for any other. */
  assertDeliverableFile: typeof assertDeliverableFile;
  log: CategoryLogger;
}

interface ReplyPart {
  id: string;
  send: () => Promise<string>;
}

const refusedFileCode = 'CHANNEL_FILE_NOT_DELIVERABLE';

/** Sends replies as one message for each text and file. */
export class WhatsAppReplies {
  readonly #deps: Deps;
  /** The receipts of the latest replies, by part. A repeated reply sends only what is missing. */
  readonly #delivered = new RecentResults<Map<string, DeliveryReceipt>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async sendWhatsAppFinalMessage(request: FinalMessageRequest): Promise<DeliveryOutcome> {
    const { target, idempotencyKey = randomUUID() } = request;
    const delivered = this.#delivered.get(idempotencyKey) ?? new Map<string, DeliveryReceipt>();
    this.#delivered.set(idempotencyKey, delivered);
    const parts: PartOutcome[] = [];
    for (const { id: partId, send } of this.#listParts(request, idempotencyKey)) {
      try {
        const receipt = delivered.get(partId) ?? {
          channelId: target.channelId,
          platformMessageId: await send(),
          platformConversationId: target.conversationId,
          partId,
          timestamp: Date.now(),
        };
        delivered.set(partId, receipt);
        parts.push({ partId, status: 'sent', receipts: [receipt] });
      } catch (error) {
        parts.push({ partId, status: 'failed', receipts: [], error: this.#describe(error) });
      }
    }
    return combineOutcomes(
      parts.flatMap(({ receipts }) => receipts),
      parts,
    );
  }

  #describe(error: unknown): PartOutcome['error'] {
    const message = errorMessage(error);
    this.#deps.log.warn('Failed to send a part of a WhatsApp reply', { error: message });
    const code = hasErrorCode(error, refusedFileCode)
      ? refusedFileCode
      : 'whatsapp_delivery_failed';
    return { code, message, retryable: isRetryableSendError(error) };
  }

  #listParts(request: FinalMessageRequest, idempotencyKey: string): ReplyPart[] {
    const { messages, chunkLimit } = this.#deps;
    const { text, media } = toWhatsAppPayload(request.presentation);
    const route = this.#findRoute(request);
    const links = media.flatMap(({ source }) => (source.kind === 'remote' ? [source.url] : []));
    const chunks = splitMarkdown([text, ...links].filter(Boolean).join('\n'), chunkLimit);
    const createPart = (id: string, send: (opts: SendOptions) => Promise<string>): ReplyPart => ({
      id,
      send: () => send({ messageId: createMessageId(idempotencyKey, id) }),
    });
    const files = media.filter(({ source }) => source.kind === 'local-file');
    return [
      ...chunks.map((chunk, index) =>
        createPart(`text-${index + 1}`, (opts) =>
          messages.sendTrackedMessage(route, { text: chunk }, opts),
        ),
      ),
      ...files.map((item) =>
        createPart(`media-${item.id}`, (opts) =>
          this.#sendMediaMessage(request, route, item, opts),
        ),
      ),
    ];
  }

  async #sendMediaMessage(
    { target: { channelId }, sourceSubChatId: subChatId }: FinalMessageRequest,
    route: OutboundRoute,
    item: MediaPresentationItem,
    opts: SendOptions,
  ): Promise<string> {
    const file = item.source.kind === 'local-file' ? item.source.path : '';
    const deliverable = await this.#deps.assertDeliverableFile(file, { subChatId, channelId });
    const media = await readOutboundMedia(deliverable, this.#deps.log);
    if (!media) throw new Error(`Cannot read outbound media: ${file}`);
    return this.#deps.messages.sendTrackedMessage(route, buildMediaContent(item, media), opts);
  }

  /** Answers where the message came from. The conversation's other address helps if WhatsApp refuses the first. */
  #findRoute({ target: { conversationId, opaqueRoute } }: FinalMessageRequest): OutboundRoute {
    const context = readReplyContext(opaqueRoute);
    const chatJid = context?.outboundTarget ?? context?.chatJid ?? conversationId;
    if (context?.isDirect === false) return { chatJid, fallbackChatJids: [] };
    const own = this.#deps.getSelfJids().map((jid) => normalizeJid(jid) ?? jid);
    const known = own.includes(chatJid)
      ? own
      : [context?.chatJid, context?.senderPn, context?.senderLid];
    const others = known.filter((jid): jid is string => Boolean(jid) && jid !== chatJid);
    return { chatJid, fallbackChatJids: [...new Set(others)] };
  }
}

/** Reduces a presentation to text and files. WhatsApp shows simple Markdown. */
export function toWhatsAppPayload(presentation: Presentation): WeixinPayload {
  return presentation.kind === 'rich-text'
    ? { text: renderPortableRichText(presentation.document, 'markdown'), media: [] }
    : toWeixinPayload(presentation);
}

export function combineOutcomes(
  receipts: DeliveryReceipt[],
  parts: PartOutcome[],
): DeliveryOutcome {
  if (parts.length === 0) {
    const reason = 'empty_presentation';
    return { status: 'suppressed', receipts: [], reason, retry: { strategy: 'none' } };
  }
  const failed = parts.filter(({ status }) => status === 'failed');
  if (failed.length === 0) return { status: 'sent', receipts, parts };
  const retryable = failed.some(({ error }) => error?.retryable);
  const error = {
    code: 'whatsapp_delivery_failed',
    message: 'WhatsApp message delivery failed.',
    ...failed[0]?.error,
    retryable,
  };
  return {
    status: receipts.length > 0 ? 'partial_failed' : 'failed',
    receipts,
    parts,
    error,
    retry: { strategy: retryable ? 'retry-failed-parts' : 'none' },
  };
}
