import path from 'node:path';
import { t } from '#main/lib/desktop/language.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  PlatformSendAcknowledgement,
  RuntimeDeliveryCommand,
} from '../../delivery-commands/runtime-delivery-command.ts';
import type { ReplyMedia } from '../../framework/platform-adapter/convert-presentation.ts';
import { RecentResults } from '../../framework/platform-adapter/recent-results.ts';
import { splitMarkdown } from '../../framework/platform-adapter/split-message-text.ts';
import type { ToolProgressPresentation } from '../../framework/plugins/reply-records.ts';
import type { TambloEndpoints } from '../../tamblo/api/endpoints.ts';
import { createAICard } from '../../tamblo/cards/ai-card.ts';
import {
  type ToolCardContext,
  ToolProgressCardManager,
} from '../../tamblo/cards/tool-progress-cards.ts';
import { fileTypeOf } from '../../tamblo/media/media-messages.ts';
import { uploadMediaToTamblo } from '../../tamblo/media/media-upload.ts';
import { AnswerCards, answeringConversationOf } from '../../tamblo/runtime/answer-cards.ts';
import {
  sendBySession,
  sendProactiveDM,
  type TransportResult,
} from '../../tamblo/runtime/markdown-transports.ts';
import {
  cardTargetOf,
  readReplyContext,
  type TambloReplyContext,
  usableWebhook,
} from '../../tamblo/runtime/reply-context.ts';
import { sendMediaProactive } from './proactive-media.ts';

interface Deps {
  /** Returns what cards need, or undefined if there is no active robot. */
  buildCardContext: (command: RuntimeDeliveryCommand) => Promise<ToolCardContext | undefined>;
  endpoints?: TambloEndpoints;
  /** Returns the file's real path. Throws if the chat may not receive it. */
  assertDeliverable: (file: string, sourceSubChatId: string | undefined) => Promise<string>;
  log: CategoryLogger;
}

const byteLength = (text: string): number => Buffer.byteLength(text);
/** The platform refuses longer messages. */
const maxMessageBytes = 18_000;

/** Sends everything but permission cards to the employees' chats, as the shared robot. */
export class DorpaMessageDelivery {
  readonly #deps: Deps;
  readonly #answers: AnswerCards;
  readonly #tools = new ToolProgressCardManager();
  /** What is left of long texts whose delivery has failed, by message. */
  readonly #unsentParts = new RecentResults<string[]>();
  /** The files that have arrived, by message. */
  readonly #arrivedFiles = new RecentResults<Set<string>>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#answers = new AnswerCards(deps.log);
  }

  async deliverDorpaMessage(command: RuntimeDeliveryCommand): Promise<PlatformSendAcknowledgement> {
    const { presentation, operation, purpose, forcePlainText, text, media = [] } = command;
    const card = await this.#deps.buildCardContext(command);
    if (!card) return { accepted: false, error: 'The robot is not connected' };
    if (presentation.kind === 'tool-progress') return this.#showTools(card, command, presentation);
    if (operation === 'update-live') return this.#show(card, command);
    const failed = await this.#sendMedia(card, command, media);
    const notices = failed.map((name) => t('channels.media.notSent', { name }));
    const message = [text, ...notices].filter(Boolean).join('\n\n');
    const isAnswer = purpose === undefined && !forcePlainText;
    const sent = isAnswer
      ? await this.#finish(card, command, message)
      : await this.#sendText(card, command, message);
    if (!sent.accepted || failed.length === 0) return sent;
    return { ...sent, state: 'partial', error: `Not sent: ${failed.join(', ')}` };
  }

  /** Lets the answer grow on a card. */
  async #show(
    card: ToolCardContext,
    command: RuntimeDeliveryCommand,
  ): Promise<PlatformSendAcknowledgement> {
    const context = readReplyContext({ isDirect: true, ...command.replyContext });
    const target = cardTargetOf(context, card.conversationId);
    const platformMessageId = await this.#answers.show({
      ...describeAnswer(card, command),
      text: command.text,
      createCard: () => createAICard({ ...card, target }),
    });
    return { accepted: true, platformMessageId, state: 'sent' };
  }

  /** Ends the card on which the answer has grown, or sends the text if there is none. */
  async #finish(
    card: ToolCardContext,
    command: RuntimeDeliveryCommand,
    text: string,
  ): Promise<PlatformSendAcknowledgement> {
    const answer = { ...describeAnswer(card, command), text };
    const { cardId, rest } = await this.#answers.finish(answer);
    if (rest.trim()) return this.#sendText(card, command, rest);
    return { accepted: true, platformMessageId: cardId, state: 'sent' };
  }

  async #sendText(
    card: ToolCardContext,
    command: RuntimeDeliveryCommand,
    text: string,
  ): Promise<PlatformSendAcknowledgement> {
    const context = readReplyContext({ isDirect: true, ...command.replyContext });
    const { logicalMessageId } = command;
    const parts =
      this.#unsentParts.get(logicalMessageId) ?? splitMarkdown(text, maxMessageBytes, byteLength);
    let platformMessageId: string | undefined;
    for (const [index, part] of parts.entries()) {
      const result = await this.#sendMarkdown(card, context, part);
      if (!result.ok) {
        // The next attempt goes on from here.
        if (index > 0) this.#unsentParts.set(logicalMessageId, parts.slice(index));
        return { accepted: false, error: result.error };
      }
      platformMessageId ??= result.messageId;
    }
    return { accepted: true, platformMessageId, state: 'sent' };
  }

  /** Answers through the message's webhook, or as the robot if there is none any more. */
  async #sendMarkdown(
    { robotCode, accessToken, log, request }: ToolCardContext,
    context: TambloReplyContext,
    text: string,
  ): Promise<TransportResult> {
    const webhook = usableWebhook(context, this.#deps.endpoints);
    if (webhook) {
      const answered = await sendBySession(webhook, text, context, log, request);
      if (answered.ok) return answered;
    }
    return sendProactiveDM(text, context, robotCode, accessToken, log, request);
  }

  /** Returns the names of the files that could not be sent. */
  async #sendMedia(
    card: ToolCardContext,
    { logicalMessageId, sourceSubChatId }: RuntimeDeliveryCommand,
    media: readonly ReplyMedia[],
  ): Promise<string[]> {
    const { assertDeliverable, log } = this.#deps;
    const arrived = this.#arrivedFiles.get(logicalMessageId) ?? new Set<string>();
    this.#arrivedFiles.set(logicalMessageId, arrived);
    const failed: string[] = [];
    for (const { type, path: file, fileName = path.basename(file) } of media) {
      if (arrived.has(file)) continue;
      try {
        const allowed = await assertDeliverable(file, sourceSubChatId);
        const upload = { isImage: type === 'image', file: allowed, fileName };
        if (await this.#sendFile(card, upload)) arrived.add(file);
        else failed.push(fileName);
      } catch (error) {
        log.warn('File was not sent to the chat', error);
        failed.push(fileName);
      }
    }
    return failed;
  }

  async #sendFile(
    card: ToolCardContext,
    { isImage, file, fileName }: { isImage: boolean; file: string; fileName: string },
  ): Promise<boolean> {
    const { accessToken, log, request } = card;
    const kind = isImage ? 'image' : 'file';
    const mediaId = await uploadMediaToTamblo(file, kind, accessToken, log, request);
    if (!mediaId) return false;
    return isImage
      ? sendMediaProactive({ msgKey: 'sampleImageMsg', msgParam: { photoURL: mediaId } }, card)
      : sendMediaProactive(
          { msgKey: 'sampleFile', msgParam: { mediaId, fileName, fileType: fileTypeOf(fileName) } },
          card,
        );
  }

  /** Lists the turn's tools on a card of their own. The answer goes on below it, and below a question about a tool. */
  async #showTools(
    card: ToolCardContext,
    command: RuntimeDeliveryCommand,
    { status, steps }: ToolProgressPresentation,
  ): Promise<PlatformSendAcknowledgement> {
    const isAnyRunning = status === 'running' && steps.some(({ state }) => state === 'running');
    if (isAnyRunning) await this.#answers.interrupt(describeAnswer(card, command));
    let platformMessageId: string | undefined;
    for (const [index, step] of steps.entries()) {
      const { toolCallId = String(index), toolName, safeDetail: detail = '', state } = step;
      if (status === 'running') {
        const tool = { toolCallId, toolName, detail };
        platformMessageId = await this.#tools.onToolStart(card, tool);
      }
      if (state === 'completed' || state === 'failed') {
        await this.#tools.onToolComplete(card, toolCallId, state === 'failed');
      }
    }
    if (status !== 'running') await this.#tools.finalizeCard(card);
    return { accepted: true, platformMessageId, state: 'sent' };
  }
}

function describeAnswer({ accessToken }: ToolCardContext, command: RuntimeDeliveryCommand) {
  const { lane, logicalMessageId = '' } = command;
  const prepare = async (text: string): Promise<string> => text;
  const turnKey = (lane ?? logicalMessageId).replace(/:tools$/, '');
  return {
    conversationId: answeringConversationOf(command),
    turnKey,
    accessToken,
    prepare,
  };
}
