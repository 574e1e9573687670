import { createHash, randomUUID } from 'node:crypto';
import { t } from '#main/lib/desktop/language.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { convertPresentation } from '../../framework/platform-adapter/convert-presentation.ts';
import { RecentResults } from '../../framework/platform-adapter/recent-results.ts';
import { splitMarkdown } from '../../framework/platform-adapter/split-message-text.ts';
import type { assertDeliverableFile } from '../../framework/media/deliverable-files.ts';
import { failedOutcome, sentOutcome } from '../../framework/platform-adapter/delivery-outcome.ts';
import type {
  DeliveryError,
  DeliveryOutcome,
  DeliveryReceipt,
  FinalMessageRequest,
  LiveMessageRequest,
  ReplyTarget,
} from '../../framework/plugins/reply-records.ts';
import { toBotError, WecomRefusal, type WsFrameHeaders } from './bot-client.ts';
import type { BotConnection } from './bot-connection.ts';
import { type MediaAttachment, sendMediaAttachments } from './media-attachments.ts';
import { readReplyContext } from './reply-context.ts';

interface Deps {
  connection: Pick<BotConnection, 'client' | 'send'>;
  track: Parameters<typeof sendMediaAttachments>[3]['track'];
  log: CategoryLogger;
  /** Returns the real path of a file that may leave this computer, and throws for any other. */
  assertDeliverableFile: typeof assertDeliverableFile;
}

type PartOutcome = NonNullable<DeliveryOutcome['parts']>[number];

interface Stream {
  id: string;
  frame: WsFrameHeaders;
}

const maxTextBytes = 20_000;
const rememberedStreams = 500;
const sendCommand = 'aibot_send_msg';
const errorCode = 'wecom_delivery_failed';
const refusedFileCode = 'CHANNEL_FILE_NOT_DELIVERABLE';

/**
 * Sends answers. The stream of the user's message shows the answer while it grows; what does not belong to it, or comes
 * after its end, is sent as a message of its own.
 */
export class WecomReplies {
  readonly #deps: Deps;
  /** The receipts of the latest replies, by part. A repeated reply sends only what is missing. */
  readonly #delivered = new RecentResults<Map<string, DeliveryReceipt>>();
  /** The answers that grow, and how far they are. */
  readonly #growing = new Map<string, { stream: Stream; text: string }>();
  /** The streams that WeCom no longer updates. */
  readonly #closedStreams = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async updateLive({ target, presentation }: LiveMessageRequest): Promise<DeliveryOutcome> {
    const stream = this.#findStream(target);
    const [text] = toPieces(convertPresentation(presentation, true).text);
    if (!text) return suppressed('empty_presentation');
    if (!stream) return suppressed('stream_closed');
    this.#growing.set(stream.id, { stream, text });
    try {
      // An update that would have to wait for the one before it is left out. The next has the whole text again.
      const { client } = this.#deps.connection;
      const answer = await client.replyStreamNonBlocking(stream.frame, stream.id, text);
      return answer === 'skipped'
        ? suppressed('superseded')
        : sentOutcome([toReceipt(target, stream.id)]);
    } catch (reason) {
      const error = toBotError(reason);
      if (error instanceof WecomRefusal && !error.isRateLimit) this.#closeStream(stream.id);
      return failedOutcome(errorCode, error.message);
    }
  }

  async send(request: FinalMessageRequest): Promise<DeliveryOutcome> {
    const { presentation, idempotencyKey = randomUUID(), deliveryHints = {} } = request;
    const delivered = this.#delivered.get(idempotencyKey) ?? new Map<string, DeliveryReceipt>();
    this.#delivered.set(idempotencyKey, delivered);
    const { text, media = [] } = convertPresentation(presentation, true);
    const { turnComplete, purpose } = deliveryHints;
    // The answer's text takes the place of what has grown, also if files or the reason of a failure follow it.
    const endsStream = turnComplete || (text !== '' && purpose === undefined);
    const stream = endsStream ? this.#findStream(request.target) : undefined;
    // A stream without an end would show for minutes that the agent is still at work.
    const shown = text || (stream && media.length > 0 ? t('channels.wecomBot.files') : '');
    const sends = [
      ...toPieces(shown).map((piece, index) => ({
        partId: `text-${index + 1}`,
        send: (requestId: string) =>
          this.#sendText(request.target, piece, requestId, index === 0 ? stream : undefined),
      })),
      ...media.map((file, index) => ({
        partId: `media-${index + 1}`,
        send: (requestId: string) => this.#sendFile(request, file, requestId),
      })),
    ];
    const parts: PartOutcome[] = [];
    for (const { partId, send } of sends) {
      try {
        const requestId = `${sendCommand}_${digest(`${idempotencyKey}\0${partId}`)}`;
        const receipt = delivered.get(partId) ?? { ...(await send(requestId)), partId };
        delivered.set(partId, receipt);
        parts.push({ partId, status: 'sent', receipts: [receipt] });
      } catch (error) {
        parts.push({ partId, status: 'failed', receipts: [], error: toDeliveryError(error) });
      }
    }
    return combineParts(parts);
  }

  /** Leaves the answers as far as they have grown, because nobody would complete them. */
  async endStreams(): Promise<void> {
    const { client } = this.#deps.connection;
    const ends = Array.from(this.#growing.values(), ({ stream: { frame, id }, text }) =>
      client.replyStream(frame, id, text, true),
    );
    await Promise.allSettled(ends);
  }

  async #sendText(
    target: ReplyTarget,
    content: string,
    requestId: string,
    stream: Stream | undefined,
  ): Promise<DeliveryReceipt> {
    if (stream && (await this.#finishStream(stream, content))) return toReceipt(target, stream.id);
    const body = { chatid: target.conversationId, msgtype: 'markdown', markdown: { content } };
    const frame = { headers: { req_id: requestId } };
    await this.#deps.connection.send((client) => client.reply(frame, body, sendCommand));
    return toReceipt(target, requestId);
  }

  async #sendFile(
    { target, sourceSubChatId: subChatId }: FinalMessageRequest,
    file: MediaAttachment,
    requestId: string,
  ): Promise<DeliveryReceipt> {
    const { connection, ...deps } = this.#deps;
    const { channelId, conversationId } = target;
    const path = await deps.assertDeliverableFile(file.path, { subChatId, channelId });
    const { sent, lastError } = await connection.send((client) =>
      sendMediaAttachments(client, conversationId, [{ ...file, path }], deps),
    );
    if (!sent) throw new Error(lastError);
    return toReceipt(target, requestId);
  }

  /**
   * Shows the text and then ends the stream, so that a lost confirmation of the end does not make the answer appear
   * again. Returns false if WeCom no longer accepts the stream, which it does only for some minutes.
   */
  async #finishStream({ id, frame }: Stream, text: string): Promise<boolean> {
    const { connection, log } = this.#deps;
    const show = (isEnd: boolean) =>
      connection.send((client) => client.replyStream(frame, id, text, isEnd));
    try {
      await show(false);
    } catch (error) {
      if (!(error instanceof WecomRefusal)) throw error;
      log.info('The stream of the message is closed', { errcode: error.errcode });
      this.#closeStream(id);
      return false;
    }
    this.#closeStream(id);
    await show(true).catch((error: unknown) => {
      log.info('The end of a stream was not confirmed', { error: errorMessage(error) });
    });
    return true;
  }

  #closeStream(id: string): void {
    this.#growing.delete(id);
    this.#closedStreams.add(id);
    const [oldest] = this.#closedStreams;
    if (this.#closedStreams.size > rememberedStreams) this.#closedStreams.delete(oldest!);
  }

  #findStream({ opaqueRoute }: ReplyTarget): Stream | undefined {
    const { frame, streamId: id } = readReplyContext(opaqueRoute);
    return frame && id && !this.#closedStreams.has(id) ? { id, frame } : undefined;
  }
}

function toPieces(text: string): string[] {
  return splitMarkdown(text, maxTextBytes, (piece) => Buffer.byteLength(piece));
}

function toReceipt(
  { channelId, conversationId: platformConversationId }: ReplyTarget,
  platformMessageId: string,
): DeliveryReceipt {
  return { channelId, platformMessageId, platformConversationId, timestamp: Date.now() };
}

function toDeliveryError(error: unknown): DeliveryError {
  const isRefused = hasErrorCode(error, refusedFileCode);
  const code = isRefused ? refusedFileCode : errorCode;
  return { code, message: errorMessage(error), retryable: !isRefused };
}

function combineParts(parts: PartOutcome[]): DeliveryOutcome {
  if (parts.length === 0) return suppressed('empty_presentation');
  const receipts = parts.flatMap((part) => part.receipts);
  const errors = parts.flatMap(({ error }) => error ?? []);
  if (errors.length === 0) return { status: 'sent', receipts, parts };
  const strategy = errors.some(({ retryable }) => retryable) ? 'retry-failed-parts' : 'none';
  const status = receipts.length > 0 ? 'partial_failed' : 'failed';
  return { status, receipts, parts, error: errors[0]!, retry: { strategy } };
}

function suppressed(reason: string): DeliveryOutcome {
  return { status: 'suppressed', receipts: [], reason };
}

function digest(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 32);
}
