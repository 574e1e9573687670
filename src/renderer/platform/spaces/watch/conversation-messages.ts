import { replaceEqualDeep } from '@tanstack/react-query';
import type { TurnViewPart } from '#shared/cloud-tasks/turn-view-parts.ts';
import type { SpaceMessage, SpaceMessagesPage } from '#shared/spaces/conversation.ts';
import type { AnswerChange, MessageChange, ReadPage } from './watch-transport.ts';

export interface ConversationMessage extends Omit<SpaceMessage, 'contentOffset'> {
  /** What the assistant has said and done. */
  answer?: { parts: readonly TurnViewPart[]; error?: AnswerChange['error'] };
}

/** What a view shows. What has not changed since the last state stays the same object. */
export interface ConversationState {
  contextId: string;
  conversationId: string;
  revision: number;
  /** In the order of the conversation. */
  messages: readonly ConversationMessage[];
  hasMoreBefore: boolean;
  assistant: SpaceMessagesPage['assistant'];
}

/** Keeps the messages that a view shows in step with the conversation. */
export class ConversationMessages {
  #state: ConversationState | undefined;

  get state(): ConversationState | undefined {
    return this.#state;
  }

  get oldestSequence(): number | undefined {
    return this.#state?.messages[0]?.sequence;
  }

  /** Shows exactly the messages of the page. */
  replace(page: ReadPage): void {
    const known = this.#byId();
    const messages = page.messages.map((change) => {
      const message = toMessage(change);
      return message && replaceEqualDeep(known.get(message.messageId), message);
    });
    this.#state = { ...page, messages: messages.filter((message) => message !== undefined) };
  }

  /**
   * Adds what has changed. Returns false if the changes do not continue what is known, so that everything has to be read.
   * `limit` keeps only the newest messages.
   */
  merge(page: ReadPage, limit = Infinity): boolean {
    const state = this.#state;
    if (!state) return false;
    // Two readings can overtake each other.
    if (page.revision < state.revision) return true;
    const known = this.#byId();
    const oldest = this.oldestSequence ?? 0;
    for (const change of page.messages) {
      // An older message is read when the user scrolls to it.
      if (change.sequence < oldest && state.hasMoreBefore) continue;
      const message = toMessage(change, known.get(change.messageId));
      if (!message) return false;
      known.set(message.messageId, message);
    }
    const all = [...known.values()];
    const isChanged = page.messages.length > 0;
    const messages = isChanged ? all.toSorted((a, b) => a.sequence - b.sequence) : state.messages;
    this.#state = {
      ...state,
      revision: page.revision,
      assistant: replaceEqualDeep(state.assistant, page.assistant),
      messages: messages.length > limit ? messages.slice(-limit) : messages,
      hasMoreBefore: state.hasMoreBefore || messages.length > limit,
    };
    return true;
  }

  /** Adds the messages before those that are known. */
  prepend({ messages, hasMoreBefore }: ReadPage): void {
    const state = this.#state;
    const oldest = this.oldestSequence;
    if (!state || oldest === undefined) return;
    const older = messages
      .filter(({ sequence }) => sequence < oldest)
      .flatMap((change) => toMessage(change) ?? []);
    this.#state = { ...state, messages: [...older, ...state.messages], hasMoreBefore };
  }

  #byId(): Map<string, ConversationMessage> {
    const messages = this.#state?.messages ?? [];
    return new Map(messages.map((message) => [message.messageId, message]));
  }
}

/** Returns undefined if a part of the answer is neither known nor new. */
function toMessage(
  { answer, ...message }: MessageChange,
  known?: ConversationMessage,
): ConversationMessage | undefined {
  if (!answer) return message;
  const parts = new Map(known?.answer?.parts.map((part) => [part.partId, part]));
  for (const part of answer.parts) parts.set(part.partId, part);
  const inOrder = answer.partIds.flatMap((partId) => parts.get(partId) ?? []);
  if (inOrder.length < answer.partIds.length) return undefined;
  const { error } = answer;
  return { ...message, answer: { parts: inOrder, ...(error && { error }) } };
}
