import { createHash, randomUUID } from 'node:crypto';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { RecentResults } from '../framework/platform-adapter/recent-results.ts';
import { splitMessageText } from '../framework/platform-adapter/split-message-text.ts';
import type { assertDeliverableFile } from '../framework/media/deliverable-files.ts';
import type {
  DeliveryOutcome,
  DeliveryReceipt,
  FinalMessageRequest,
  ReplyTarget,
} from '../framework/plugins/reply-records.ts';
import { DeliveryRecord, type UnconfirmedSends } from './delivery-record.ts';
import type { CdnMedia } from './ilink/cdn-media.ts';
import type { IlinkAccount, IlinkClient } from './ilink/ilink-client.ts';
import { MessageItemType, type OutboundItem } from './ilink/ilink-records.ts';
import { type OutboundFile, uploadMedia } from './media-upload.ts';
import { toWeixinPayload } from './payload.ts';

interface Deps {
  client: Pick<IlinkClient, 'getUploadUrl' | 'sendMessage'>;
  cdn: Pick<CdnMedia, 'upload'>;
  account: IlinkAccount;
  sends: UnconfirmedSends;
  /** Returns the real path of a file that may leave this computer, and throws for any other. */
  assertDeliverableFile: typeof assertDeliverableFile;
  log: CategoryLogger;
}

interface ReplyPart {
  id: string;
  prepare: () => OutboundItem | Promise<OutboundItem>;
}

const maxTextLength = 4000;
const refusedFileCode = 'CHANNEL_FILE_NOT_DELIVERABLE';

/** Sends replies as one WeChat message for each text and file. */
export class WeixinReplies {
  readonly #deps: Deps;
  /** The receipts of the latest replies, by part. A repeated reply sends only what is missing. */
  readonly #delivered = new RecentResults<Map<string, DeliveryReceipt>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async send(request: FinalMessageRequest): Promise<DeliveryOutcome> {
    const { target, idempotencyKey = randomUUID() } = request;
    const delivered = this.#delivered.get(idempotencyKey) ?? new Map<string, DeliveryReceipt>();
    this.#delivered.set(idempotencyKey, delivered);
    const record = new DeliveryRecord(target.conversationId, this.#deps.sends);
    for (const part of this.#listParts(request)) {
      const earlier = delivered.get(part.id);
      if (earlier) record.keep(earlier);
      else await this.#sendPart(target, part, toClientId(idempotencyKey, part.id), record);
    }
    for (const receipt of record.receipts) delivered.set(receipt.partId!, receipt);
    return record.toOutcome();
  }

  #listParts(request: FinalMessageRequest): ReplyPart[] {
    const { text, media } = toWeixinPayload(request.presentation);
    const links = media.flatMap(({ source }) => (source.kind === 'remote' ? [source.url] : []));
    const texts = splitMessageText([text, ...links].filter(Boolean).join('\n'), maxTextLength);
    const files = media.flatMap(({ source, ...item }) =>
      source.kind === 'local-file' ? [{ ...item, path: source.path }] : [],
    );
    return [
      ...texts.map((piece, index) => ({
        id: `text-${index + 1}`,
        prepare: () => toTextItem(piece),
      })),
      ...files.map((item) => ({
        id: `media-${item.id}`,
        prepare: () => this.#upload(request, item),
      })),
    ];
  }

  async #upload(request: FinalMessageRequest, file: OutboundFile): Promise<OutboundItem> {
    const { target, sourceSubChatId: subChatId } = request;
    const { channelId, conversationId } = target;
    const { account } = this.#deps;
    const conversation = { subChatId, channelId };
    const deliverable = await this.#deps.assertDeliverableFile(file.path, conversation);
    return uploadMedia(this.#deps, account, conversationId, { ...file, path: deliverable });
  }

  async #sendPart(
    { conversationId: toUserId, opaqueRoute }: ReplyTarget,
    { id, prepare }: ReplyPart,
    clientId: string,
    record: DeliveryRecord,
  ): Promise<void> {
    const { client, account, log } = this.#deps;
    const contextToken = opaqueRoute?.contextToken as string | undefined;
    try {
      const message = { toUserId, clientId, contextToken, item: await prepare() };
      const { ret, errcode, errmsg, message_id } = await client.sendMessage(account, message);
      const code = ret || errcode;
      if (code) throw new Error(errmsg || `The service answered with the code ${code}`);
      if (message_id) record.recordPartReceipt(id, message_id);
      else record.recordPartReceipt(id, clientId, 'unconfirmed');
    } catch (error) {
      const message = errorMessage(error);
      log.warn('Failed to send a part of a reply', { part: id, error: message });
      const isRefused = hasErrorCode(error, refusedFileCode);
      const code = isRefused ? refusedFileCode : 'weixin_delivery_failed';
      record.recordFailure(id, { code, message, retryable: !isRefused });
    }
  }
}

function toTextItem(text: string): OutboundItem {
  return { type: MessageItemType.TEXT, text_item: { text } };
}

/** A repeated send has the same id, so that a message whose confirmation was lost is not shown twice. */
function toClientId(idempotencyKey: string, partId: string): string {
  return createHash('sha256').update(`${idempotencyKey}\0${partId}`).digest('hex').slice(0, 32);
}
