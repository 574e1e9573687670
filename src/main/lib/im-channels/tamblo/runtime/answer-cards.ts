import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { RuntimeDeliveryCommand } from '../../delivery-commands/runtime-delivery-command.ts';
import { RecentResults } from '../../framework/platform-adapter/recent-results.ts';
import { type AICard, buildAtSuffix, finishAICard, streamAICardContent } from '../cards/ai-card.ts';
import { hideMarkers } from '../media/reply-markers.ts';
import {
  alignStreamingStateToTurn,
  createStreamingState,
  forgetDisplayedLength,
  reconcileTextOffset,
  recordDisplayedLength,
  type StreamingState,
} from '../streaming-continuity/streaming-state.ts';
import { ensureTableBlankLines } from '../streaming-continuity/table-blank-lines.ts';

/** The answer of a turn as far as it is known, and how its cards are written. */
export interface GrowingAnswer {
  /** See `answeringConversationOf`. */
  conversationId: string;
  /** Names the turn. */
  turnKey: string;
  /** The whole answer since the beginning of the turn. */
  text: string;
  accessToken: string;
  createCard: () => Promise<AICard | undefined>;
  /** Turns the final text of a card into what the platform can show. */
  prepare: (text: string) => Promise<string>;
  atUsers?: Readonly<Record<string, string>>;
}

/** What became of an answer. */
export interface CardResult {
  /** The latest card of the answer. */
  cardId?: string;
  /** The end of the answer that no card shows. */
  rest: string;
}

/**
 * Returns the id under which the cards of a message are kept. That is the agent's conversation, because several of them
 * can answer in one conversation of the platform.
 */
export function answeringConversationOf({
  sourceSubChatId,
  conversationId,
}: Pick<RuntimeDeliveryCommand, 'sourceSubChatId' | 'conversationId'>): string {
  return sourceSubChatId ?? conversationId;
}

/** Shows growing answers on cards. A tool call ends a card, and the text after it continues on a new one. */
export class AnswerCards {
  readonly #log: CategoryLogger;
  readonly #states = new Map<string, StreamingState>();
  readonly #lastCardIds = new Map<string, string>();
  /** Turns for which the platform refused a card. They are answered with a message. */
  readonly #refusedTurns = new Map<string, string>();
  /** The last complete answer of each conversation. An update that comes too late must not begin a card. */
  readonly #completedTurns = new Map<string, string>();
  readonly #results = new RecentResults<CardResult>();
  readonly #queue = new KeyedMutex();

  constructor(log: CategoryLogger) {
    this.#log = log;
  }

  /** Returns whether this turn's answer was the last one that was completed in the conversation. */
  isComplete(conversationId: string, turnKey: string): boolean {
    return this.#completedTurns.get(conversationId) === turnKey;
  }

  /** Shows the current state of an answer and returns the card's id, or undefined if there is no card. */
  show(answer: GrowingAnswer): Promise<string | undefined> {
    const { conversationId, turnKey, text } = answer;
    return this.#queue.run(conversationId, async () => {
      if (this.isComplete(conversationId, turnKey)) return undefined;
      const state = await this.#open(answer);
      const card = state.card ?? (await this.#startCard(state, answer));
      if (!card) return undefined;
      const content = text.slice(state.textOffset);
      if (content !== state.lastPushedContent) {
        card.accessToken = answer.accessToken;
        const shown = ensureTableBlankLines(hideMarkers(content).trimStart());
        if (!(await streamAICardContent(card, shown, false, this.#log))) return undefined;
        this.#remember(state, answer, content);
      }
      return card.outTrackId;
    });
  }

  /** Ends the current card, because something else follows it in the conversation. */
  interrupt(answer: Omit<GrowingAnswer, 'text' | 'createCard'>): Promise<void> {
    return this.#queue.run(answer.conversationId, async () => {
      const state = this.#states.get(answer.conversationId);
      if (!state?.card || state.turnKey !== answer.turnKey) return;
      // Only the end of the answer mentions the sender.
      const part = { ...answer, atUsers: undefined };
      await this.#finishCard(state, state.lastPushedContent, part);
      state.card = undefined;
      state.cardHasContent = false;
      state.toolInterrupted = true;
      state.textOffset = state.lastFullTextLen;
      state.lastPushedContent = '';
    });
  }

  /**
   * Ends the answer with its complete text. If the platform cannot be reached, it throws and leaves the card to the next
   * attempt.
   */
  finish(answer: Omit<GrowingAnswer, 'createCard'>): Promise<CardResult> {
    const { conversationId, turnKey, text } = answer;
    return this.#queue.run(conversationId, async () => {
      this.#completedTurns.set(conversationId, turnKey);
      const known = this.#results.get(turnKey || undefined);
      if (known) return known;
      const state = this.#states.get(conversationId);
      if (state?.turnKey !== turnKey) return { rest: text };
      // An answer that was followed from its middle on has grown without its beginning.
      const rest = text.startsWith(state.lastFullText) ? text.slice(state.textOffset) : text;
      const isFinished = await this.#finishCard(state, rest, answer);
      const cardId = this.#lastCardIds.get(conversationId);
      const result = { cardId, rest: isFinished ? '' : rest };
      this.#results.set(turnKey || undefined, result);
      this.#forget(conversationId, turnKey);
      return result;
    });
  }

  /** Leaves all cards as they are, without the sign that they grow. */
  async close(): Promise<void> {
    const states = Array.from(this.#states.values());
    this.#states.clear();
    for (const { turnKey = '' } of states) forgetDisplayedLength(turnKey);
    const open = states.flatMap(({ card, lastPushedContent }) =>
      card ? [finishAICard(card, hideMarkers(lastPushedContent), this.#log)] : [],
    );
    await Promise.allSettled(open);
  }

  #forget(conversationId: string, turnKey: string): void {
    this.#states.delete(conversationId);
    this.#refusedTurns.delete(conversationId);
    this.#lastCardIds.delete(conversationId);
    forgetDisplayedLength(turnKey);
  }

  async #open({ conversationId, turnKey }: GrowingAnswer): Promise<StreamingState> {
    const state = this.#states.get(conversationId) ?? createStreamingState();
    this.#states.set(conversationId, state);
    await alignStreamingStateToTurn(state, turnKey, this.#log);
    return state;
  }

  async #startCard(
    state: StreamingState,
    { conversationId, turnKey, text, createCard }: GrowingAnswer,
  ): Promise<AICard | undefined> {
    if (this.#refusedTurns.get(conversationId) === turnKey) return undefined;
    reconcileTextOffset(state, this.#log);
    if (hideMarkers(text.slice(state.textOffset)).trim() === '') return undefined;
    state.card = await createCard();
    state.toolInterrupted = false;
    if (state.card) this.#lastCardIds.set(conversationId, state.card.outTrackId);
    else this.#refusedTurns.set(conversationId, turnKey);
    return state.card;
  }

  async #finishCard(
    { card }: StreamingState,
    text: string,
    { accessToken, prepare, atUsers }: Omit<GrowingAnswer, 'text' | 'createCard'>,
  ): Promise<boolean> {
    if (!card) return false;
    card.accessToken = accessToken;
    const content = ensureTableBlankLines(await prepare(text.trimStart()));
    return finishAICard(card, content + buildAtSuffix(atUsers), this.#log);
  }

  #remember(state: StreamingState, { turnKey, text }: GrowingAnswer, content: string): void {
    state.lastPushedContent = content;
    state.cardHasContent = true;
    state.lastFullText = text;
    state.lastFullTextLen = text.length;
    recordDisplayedLength(turnKey, text.length);
  }
}
