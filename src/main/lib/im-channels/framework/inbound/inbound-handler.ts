import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { requireChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { TurnSubmitter } from '#main/lib/chat-sessions/queue/turn-submitter.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { t } from '#main/lib/desktop/language.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { channelMessage } from '#shared/messages/foreign-messages.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { Admission } from '../pairing/admission.ts';
import type { ChannelInboundEnvelope, InboundMessage } from '../plugins/inbound-message.ts';
import type { SessionResolver } from '../sessions/session-resolver.ts';
import type { SlashCommands } from '../slash-commands/slash-commands.ts';
import {
  buildMediaUserMessagePart,
  type InboundAttachment,
  InboundAttachmentError,
  readInboundAttachment,
} from './attachments.ts';
import { createImTurnCallerContext } from '../sessions/caller-context.ts';
import { GuestLimit } from './guest-limit.ts';
import { type HandledMessages, toInputId } from './handled-messages.ts';
import { renderQuotes, toInboundMessage } from '../plugins/inbound-envelope.ts';
import { isFilePlaceholderText } from './placeholder-texts.ts';
import type { QuickReplies } from '../runtime/quick-replies.ts';
import { buildImRuntimeReminders } from './runtime-reminders.ts';

interface Deps {
  handled: HandledMessages;
  /** Returns whether the message answered a question that was waiting for its sender. */
  tryIntercept: (message: InboundMessage) => boolean;
  admit: (message: InboundMessage) => Promise<Admission>;
  /** Returns whether the signed-in user has written the message. */
  isOwner: (message: InboundMessage) => boolean;
  mayBeUnmarkedOwner: (message: InboundMessage) => boolean;
  commands: Pick<SlashCommands, 'run'>;
  sessions: Pick<SessionResolver, 'findChat' | 'resolveSession'>;
  uploads: Pick<ChatWorkspaces, 'copyToUploads'>;
  submitter: TurnSubmitter;
  resumeQueueIfUserStopped: (subChatId: string, isOwner: boolean) => Promise<void>;
  /** Tells the sender that the agent works on the message, or what it waits for. It must not throw. */
  sendAutoReply: (message: InboundMessage, subChatId: string, isQueued: boolean) => void;
  quickReplies: Pick<QuickReplies, 'sendChannelQuickReply'>;
  log: CategoryLogger;
}

/** What became of a message that did not fail. Only the queue remembers the messages that it has stored. */
type Result = 'queued' | 'answered';

/** Takes the messages of all channels and turns them into turns, in the order of each conversation. */
export class InboundHandler {
  readonly #deps: Deps;
  readonly #conversations = new KeyedMutex();
  readonly #deliveries = new SingleFlight<string, void>();
  readonly #guestLimit = new GuestLimit();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Resolves once the message is stored or answered, or was recognised as a repetition. If it rejects, the platform
   * should deliver the message again. Call it in the channel's identity context.
   */
  async handleInboundEnvelope(envelope: ChannelInboundEnvelope): Promise<void> {
    const message = toInboundMessage(envelope);
    // Without an id, a message cannot be recognised. It must not be taken for another one without an id.
    message.messageId ||= randomUUID();
    const { handled, tryIntercept } = this.#deps;
    await this.#deliveries.run(toInputId(message), async () => {
      if (handled.has(message)) return;
      // The turn that asks runs ahead of the conversation's other messages, and so does its answer.
      const isAnswer = tryIntercept(message);
      const result = isAnswer ? 'answered' : await this.#inOrder(message);
      handled.add(message, { isInQueue: result === 'queued' });
    });
  }

  /** Handles the messages of somebody whom the user has now allowed to write, in their order. Never throws. */
  handleApprovedMessages(messages: readonly InboundMessage[]): void {
    const { quickReplies, log } = this.#deps;
    for (const message of messages) {
      this.#inOrder(message).catch((error: unknown) => {
        const fields = { channelId: message.channelId, error: errorMessage(error) };
        log.error('Failed to answer the message of a paired sender', fields);
        void quickReplies.sendChannelQuickReply(message, t('channels.admission.paired'));
      });
    }
  }

  #inOrder(message: InboundMessage): Promise<Result> {
    const { channelId, conversationId } = message;
    const scope = requireChatIdentityScope();
    return this.#conversations.run(JSON.stringify([channelId, conversationId]), async () => {
      await waitForChatIdentityScope(scope);
      return this.#process(message);
    });
  }

  async #process(message: InboundMessage): Promise<Result> {
    const { admit, isOwner, commands, quickReplies, log } = this.#deps;
    const admission = await admit(message);
    if (!admission.isAdmitted) {
      if (admission.replyText) {
        void quickReplies.sendChannelQuickReply(message, admission.replyText);
      }
      this.handleApprovedMessages(admission.released ?? []);
      // Strangers could otherwise fill the disk.
      if (!admission.isKept) await removeMedia(message);
      return 'answered';
    }
    const verdict = isOwner(message) ? 'accepted' : this.#guestLimit.count(message);
    if (verdict !== 'accepted') {
      if (verdict === 'refused') {
        void quickReplies.sendChannelQuickReply(message, t('channels.inbound.tooMany'));
      }
      await removeMedia(message);
      return 'answered';
    }
    if (await commands.run(message)) return 'answered';
    try {
      return await this.#startTurn(message, admission.extraPrompt);
    } catch (error) {
      const text = explainRefusal(error);
      if (text === undefined) throw error;
      log.warn('Inbound message refused', {
        channelId: message.channelId,
        error: errorMessage(error),
      });
      void quickReplies.sendChannelQuickReply(message, text);
      return 'answered';
    }
  }

  async #startTurn(message: InboundMessage, extraPrompt = ''): Promise<Result> {
    const { sessions, submitter, resumeQueueIfUserStopped, sendAutoReply, log } = this.#deps;
    // Everything that the sender can repair is checked before anything is stored.
    const attachments = await this.#readAttachments(message);
    const text = withoutPlaceholder(message, attachments);
    const quotes = renderQuotes(message);
    if (text === '' && quotes === '' && attachments.length === 0) {
      log.debug('Ignored an empty inbound message', { channelId: message.channelId });
      return 'answered';
    }
    const isFirst = !sessions.findChat(message);
    const { chatId, subChatId } = await sessions.resolveSession(message);
    const parts = [
      ...toTextParts(text, quotes),
      ...(await this.#storeAttachments(chatId, attachments)),
    ];
    if (isFirst) this.#explainGuests(message);
    const isOwner = this.#deps.isOwner(message);
    await resumeQueueIfUserStopped(subChatId, isOwner);
    const { queued } = await submitter.submit({
      chatId,
      subChatId,
      source: 'im',
      userMessageId: toInputId(message),
      prompt: [quotes, text].filter(Boolean).join('\n\n'),
      userMessageParts: parts,
      userMessageMetadata: describeOrigin(message, isOwner),
      callerContext: createImTurnCallerContext(message),
      runtimeReminders: buildImRuntimeReminders(message, [extraPrompt]),
    });
    sendAutoReply(message, subChatId, queued);
    return 'queued';
  }

  /** Users do not expect to be strangers to their own agent. */
  #explainGuests(message: InboundMessage): void {
    const { mayBeUnmarkedOwner, quickReplies } = this.#deps;
    if (message.conversationType !== 'direct' || !mayBeUnmarkedOwner(message)) return;
    const text = t('channels.inbound.guest');
    void quickReplies.sendChannelQuickReply(message, text, { isAnswered: false });
  }

  async #readAttachments({ content }: InboundMessage): Promise<InboundAttachment[]> {
    const attachments: InboundAttachment[] = [];
    for (const media of content.media ?? []) {
      attachments.push(await readInboundAttachment(media, this.#deps.log));
    }
    return attachments;
  }

  async #storeAttachments(
    chatId: string,
    attachments: readonly InboundAttachment[],
  ): Promise<UserMessagePart[]> {
    const parts: UserMessagePart[] = [];
    for (const attachment of attachments) {
      parts.push(await buildMediaUserMessagePart(chatId, attachment, this.#deps.uploads));
    }
    return parts;
  }
}

async function removeMedia({ content: { media = [] } }: InboundMessage): Promise<void> {
  await Promise.all(media.map(({ path }) => rm(path, { force: true })));
}

/** Lets the window show who wrote the message, and where. Automatic review takes only the owner's words for theirs. */
function describeOrigin(
  { channelId, sender }: InboundMessage,
  isOwner: boolean,
): Record<string, unknown> {
  const { id: senderId, name: senderName } = sender;
  return { ...channelMessage, channelId, senderId, senderName, ...(isOwner && { isOwner }) };
}

/** Returns what to tell the sender of a message that will never be accepted, or undefined if it may be later. */
function explainRefusal(error: unknown): string | undefined {
  if (error instanceof InboundAttachmentError) return error.message;
  if (hasErrorCode(error, 'SENSITIVE_SUBMISSION_DENIED', 'SENSITIVE_SUBMISSION_CANCELLED')) {
    return t('channels.inbound.refused');
  }
  return undefined;
}

/**
 * Drops a text that only stands for an attached file. Without any file, the message cannot be understood. The name of
 * another file stays, so that the agent knows what is missing.
 */
function withoutPlaceholder(
  { content: { text } }: InboundMessage,
  attachments: readonly InboundAttachment[],
): string {
  if (!isFilePlaceholderText(text)) return text;
  if (attachments.length === 0) {
    throw new InboundAttachmentError(t('channels.inbound.fileUnavailable'));
  }
  const isOtherFile = /[:：]/.test(text) && !attachments.some(({ name }) => text.includes(name));
  return isOtherFile ? text : '';
}

const leadingSkill = /^@\[skill:[^\]]+\]/;

/** Keeps what the sender typed from being read as the application's own markup, except for a mentioned skill. */
function toTextParts(text: string, quotes: string): UserMessagePart[] {
  const [skill = ''] = leadingSkill.exec(text) ?? [];
  const typed = text.slice(skill.length);
  const quote = { type: 'text', literal: true, quoted: true } as const;
  const own: UserMessagePart[] = [
    ...(skill ? [{ type: 'text' as const, text: skill }] : []),
    ...splitTyped(typed),
  ];
  if (!quotes) return own;
  // A skill is only recognised at the beginning.
  if (skill) return [...own, { ...quote, text: `\n\n${quotes}` }];
  return [{ ...quote, text: typed ? `${quotes}\n\n` : quotes }, ...own];
}

/**
 * No platform says what was pasted, and people seldom type several lines. So only the first line is taken for the sender's
 * own words: what follows can be the mail that they ask about.
 */
function splitTyped(text: string): UserMessagePart[] {
  const end = text.indexOf('\n') + 1 || text.length;
  const [typed, rest] = [text.slice(0, end), text.slice(end)];
  return [
    ...(typed ? [{ type: 'text' as const, text: typed, literal: true }] : []),
    ...(rest ? [{ type: 'text' as const, text: rest, literal: true, pasted: true }] : []),
  ];
}
