import type * as z from 'zod/mini';
import {
  spaceConversationPath,
  type SpaceMessage,
  spaceMessageSchema,
  type SpaceMessagesPage,
  spaceMessagesPageSchema,
} from '#shared/spaces/conversation.ts';
import { type AnswerChange, AnswerReader } from './answer-reader.ts';

/** A message as it reaches pages. Only questions keep their `structuredContent`. */
export interface MessageChange extends Omit<SpaceMessage, 'contentOffset'> {
  answer?: AnswerChange;
}

export interface ConversationPage extends Omit<SpaceMessagesPage, 'messages' | 'hasMoreAfter'> {
  /** The messages in their order. After a revision, only those that have changed. */
  messages: MessageChange[];
}

export interface ConversationAddress {
  spaceId: string;
  conversationId: string;
}

interface ListRequest extends ConversationAddress {
  limit: number;
  threadId?: string;
  /** The revision up to which the page knows the conversation. */
  afterRevision?: number;
}

interface WindowRequest extends ConversationAddress {
  limit: number;
  threadId?: string;
  /** A position in the conversation. */
  before: number;
}

interface RestoreRequest extends ConversationAddress {
  threadId?: string;
  /** The position of the oldest message that the page has shown. */
  from: number;
}

interface Question {
  spaceId: string;
  messageId: string;
}

export interface QuestionState {
  isOpen: boolean;
  by?: SpaceMessage['answeredBy'];
}

/** Sends a GET request to the space service and returns its answer. Throws if the service refuses it. */
type Read = <Schema extends z.ZodMiniType>(
  path: string,
  schema: Schema,
  signal?: AbortSignal,
) => Promise<z.infer<Schema>>;

const pageSize = 100;
/** So many messages are restored at once. Older ones are read again when the user scrolls to them. */
const maxRestored = 500;

/** Reads a conversation and makes the assistant's answers readable. Answers that grow are read piece by piece. */
export class ConversationReader {
  readonly #read: Read;
  /** The answers that are being written. */
  readonly #answers = new Map<string, AnswerReader>();

  constructor(read: Read) {
    this.#read = read;
  }

  /** Returns the newest messages, or everything that has changed after a revision. */
  async listMessages(request: ListRequest, signal?: AbortSignal): Promise<ConversationPage> {
    const { limit, threadId, afterRevision } = request;
    const page = await this.#readPage(request, { limit, threadId, afterRevision }, signal);
    const changed = new Map(page.messages.map((message) => [message.messageId, message]));
    while (page.hasMoreAfter) {
      const range = { limit: pageSize, threadId, afterRevision: page.revision };
      const next = await this.#readPage(request, range, signal);
      for (const message of next.messages) changed.set(message.messageId, message);
      // A service that repeats itself would never come to the end.
      const hasMoreAfter = next.hasMoreAfter && next.revision !== page.revision;
      Object.assign(page, next, { hasMoreAfter });
    }
    const messages = [...changed.values()].toSorted((a, b) => a.sequence - b.sequence);
    return this.#project({ ...page, messages }, request, afterRevision, signal);
  }

  /** Returns the messages before a position. */
  async readMessageWindow(request: WindowRequest, signal?: AbortSignal): Promise<ConversationPage> {
    const { limit, threadId, before } = request;
    const page = await this.#readPage(request, { limit, threadId, before }, signal);
    return this.#project(page, request, undefined, signal);
  }

  /** Returns all messages from a position on, at most the newest 500. */
  async restoreMessageWindow(
    request: RestoreRequest,
    signal?: AbortSignal,
  ): Promise<ConversationPage> {
    const { threadId, from } = request;
    const newest = await this.#readPage(request, { limit: pageSize, threadId }, signal);
    let { messages, hasMoreBefore } = newest;
    while (hasMoreBefore && messages.length < maxRestored && messages[0]!.sequence > from) {
      const range = { limit: pageSize, threadId, before: messages[0]!.sequence };
      const older = await this.#readPage(request, range, signal);
      messages = [...older.messages, ...messages];
      ({ hasMoreBefore } = older);
    }
    // The older pages may show a later state. Their changes come again with the next reading.
    return this.#project({ ...newest, messages, hasMoreBefore }, request, undefined, signal);
  }

  /** Returns whether a question still waits for an answer, and who has answered it. */
  async readQuestion(question: Question, signal?: AbortSignal): Promise<QuestionState> {
    const { visibility, answeredBy: by } = await this.#readMessage(question, signal);
    return { isOpen: visibility === 'active', ...(by && { by }) };
  }

  #readMessage({ spaceId, messageId }: Question, signal?: AbortSignal): Promise<SpaceMessage> {
    const path = `${spaceConversationPath(spaceId)}/messages/${encodeURIComponent(messageId)}`;
    return this.#read(path, spaceMessageSchema, signal);
  }

  async #readPage(
    { spaceId }: ConversationAddress,
    range: { limit: number; threadId?: string; before?: number; afterRevision?: number },
    signal?: AbortSignal,
  ): Promise<SpaceMessagesPage> {
    const { limit, threadId, before, afterRevision } = range;
    const query = new URLSearchParams({ limit: String(limit) });
    if (threadId !== undefined) query.set('thread_id', threadId);
    if (before !== undefined) query.set('before', String(before));
    if (afterRevision !== undefined) {
      query.set('after_revision', String(afterRevision));
      // An assistant writes one answer at a time.
      const [[messageId, answer] = []] = [...this.#answers].slice(-1);
      if (answer) query.set('content_after', `${messageId}:${answer.knownLength}`);
    }
    const path = `${spaceConversationPath(spaceId)}/messages?${query}`;
    const page = await this.#read(path, spaceMessagesPageSchema, signal);
    // Whoever looks for older messages would ask for those before an empty page again and again.
    const isEnd = afterRevision === undefined && page.messages.length === 0;
    return isEnd ? { ...page, hasMoreBefore: false } : page;
  }

  async #project(
    { hasMoreAfter: _hasMoreAfter, ...page }: SpaceMessagesPage,
    { conversationId }: ConversationAddress,
    afterRevision: number | undefined,
    signal: AbortSignal | undefined,
  ): Promise<ConversationPage> {
    if (page.conversationId !== conversationId)
      throw new Error('The space has another conversation');
    const messages: MessageChange[] = [];
    for (const message of page.messages)
      messages.push(await this.#toChange(message, afterRevision, signal));
    return { ...page, messages };
  }

  async #toChange(
    message: SpaceMessage,
    afterRevision: number | undefined,
    signal: AbortSignal | undefined,
  ): Promise<MessageChange> {
    const { structuredContent, contentOffset, ...shown } = message;
    const { messageId, messageStatus, visibility, revision } = message;
    const isAnswer = message.contentType === 'text/agent' && visibility === 'active';
    const isGrowing = isAnswer && messageStatus === 'streaming';
    let answer = this.#answers.get(messageId);
    if (!isGrowing) this.#answers.delete(messageId);
    if (!isAnswer || structuredContent === undefined) return shown;
    if (isQuestion(structuredContent)) return { ...shown, structuredContent };
    answer ??= new AnswerReader();
    if (!answer.read({ text: structuredContent, offset: contentOffset, revision })) {
      // The answer has been written anew, or this is another reader than the one that has asked.
      const whole = contentOffset ? await this.#readMessage(message, signal) : message;
      answer = new AnswerReader();
      answer.read({ text: whole.structuredContent ?? '', revision: whole.revision });
    }
    if (isGrowing) this.#answers.set(messageId, answer);
    return { ...shown, answer: answer.getChanges(afterRevision) };
  }
}

/** The only line of a question begins with its card, and each line of an answer with an event. */
function isQuestion(content: string): boolean {
  return Buffer.from(content.slice(0, 16), 'base64').toString().startsWith('{"a2ui"');
}
