import { t } from '#main/lib/desktop/language.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  findOpenFence,
  splitMessageText,
  withoutBlankStart,
} from '../../framework/platform-adapter/split-message-text.ts';
import type { FeishuSendResult, FeishuTarget } from '../api/messages.ts';
import type { FeishuCardController } from '../cards/card-controller.ts';

/** A card holds 30 KB of JSON. The rest is for its other parts and for escaped characters. */
const maxCardTextBytes = 18_000;
const byteLength = (text: string): number => Buffer.byteLength(text);

/** The answer that grows in a conversation. It can span several cards. */
interface ConversationStream {
  conversationId: string;
  /** Names the answer. */
  lane: string;
  target: FeishuTarget;
  /** The text that earlier cards of this answer show. */
  committedText: string;
  /** The whole answer as it was last shown. */
  streamedText: string;
  /** What the agent is doing, in one line. */
  activity: string;
  card?: FeishuCardController;
}

/** The answer that is meant, and where it is shown. */
export interface AnswerPlace {
  conversationId: string;
  /** The agent conversation that answers. Several can answer in one conversation of the platform. */
  subChatId?: string;
  lane: string;
  target: FeishuTarget;
}

interface Deps {
  createCard: (target: FeishuTarget) => FeishuCardController;
  log: CategoryLogger;
}

/** Shows the answers of running turns. Callers wait for one call about a conversation before they make the next. */
export class GrowingReplies {
  readonly #deps: Deps;
  /** By both conversations. */
  readonly #streams = new Map<string, ConversationStream>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Shows the whole answer so far. Returns the message that shows its end, if the platform can show it. */
  async showText(answer: AnswerPlace, text: string): Promise<string | undefined> {
    const stream = this.#open(answer);
    if (text.length > stream.streamedText.length) stream.activity = '';
    stream.streamedText = text;
    return this.#refresh(stream);
  }

  /** Shows what the agent is doing below the answer. An empty text removes it. */
  async showActivity(answer: AnswerPlace, activity: string): Promise<string | undefined> {
    const stream = this.#open(answer);
    stream.activity = activity;
    return this.#refresh(stream);
  }

  /** Ends the current cards, so that the answers go on below the message that follows. */
  async commitCards(conversationId: string): Promise<void> {
    for (const stream of Array.from(this.#streams.values())) {
      if (stream.conversationId !== conversationId || stream.card?.phase !== 'streaming') continue;
      const text = restOf(stream, stream.streamedText).text || stream.activity;
      if (!text) continue;
      const result = await stream.card.complete(text, { isContinued: true });
      if (result.ok) commit(stream, stream.streamedText);
    }
  }

  /** Ends the answer with its whole text. `unsentText` is what no card shows. */
  async finish(
    answer: AnswerPlace,
    text: string,
    { isError = false } = {},
  ): Promise<{ sent?: FeishuSendResult; unsentText: string }> {
    const key = keyOf(answer);
    const known = this.#streams.get(key);
    const stream = known?.lane === answer.lane ? known : createStream(answer);
    const rest = await this.#commitFullCards(stream, text);
    const { card } = stream;
    await card?.ensureCardCreated();
    if (card?.phase === 'idle') {
      const error = 'The platform did not report whether it shows the card';
      return { sent: { ok: false, error }, unsentText: rest };
    }
    if (card?.phase === 'streaming') {
      const result = await card.complete(rest.trim() || t('channels.reply.empty'), { isError });
      if (!result.ok && result.reason !== 'refused') {
        // The sender repeats the message, and then it must find the same card.
        const error = `The card was not updated: ${result.reason}`;
        return { sent: { ok: false, error }, unsentText: rest };
      }
      if (known === stream) this.#streams.delete(key);
      const sent = { ok: true, messageId: card.messageId } as const;
      return result.ok ? { sent, unsentText: '' } : { unsentText: rest };
    }
    if (known === stream) this.#streams.delete(key);
    const isShown = !rest.trim() && stream.committedText !== '';
    return isShown ? { sent: { ok: true }, unsentText: '' } : { unsentText: rest };
  }

  /** Ends a card that is still open although the turn is over, for example after an answer without words. */
  async endTurn(answer: AnswerPlace): Promise<void> {
    const stream = this.#streams.get(keyOf(answer));
    if (stream) await this.finish({ ...answer, lane: stream.lane }, stream.streamedText);
  }

  /** Forgets the answer of an earlier task. A card that is still open is marked as stopped. */
  resetConversationStreamState(conversationId: string, subChatId?: string): void {
    const key = keyOf({ conversationId, subChatId });
    const stream = this.#streams.get(key);
    if (!stream) return;
    this.#streams.delete(key);
    this.#deps.log.debug('Reset conversation stream state for new task', {
      conversation: conversationId.slice(-8),
      hadCommittedText: stream.committedText !== '',
      hadStreamedText: stream.streamedText !== '',
      hadCard: stream.card !== undefined,
    });
    void stream.card?.handleAbort();
  }

  /** Marks all open cards as stopped. */
  async abortAll(): Promise<void> {
    const cards = Array.from(this.#streams.values(), async ({ card }) => card?.handleAbort());
    this.#streams.clear();
    await Promise.all(cards);
  }

  #open(answer: AnswerPlace): ConversationStream {
    const key = keyOf(answer);
    const known = this.#streams.get(key);
    if (known?.lane === answer.lane) return known;
    this.resetConversationStreamState(answer.conversationId, answer.subChatId);
    const stream = createStream(answer);
    this.#streams.set(key, stream);
    return stream;
  }

  async #refresh(stream: ConversationStream): Promise<string | undefined> {
    const rest = await this.#commitFullCards(stream, stream.streamedText);
    if (!rest.trim() && !stream.activity && !stream.card) return undefined;
    const card = (stream.card ??= this.#deps.createCard(stream.target));
    return (await card.update(rest, stream.activity)) ? card.messageId : undefined;
  }

  /** Completes cards until the rest of the text fits into one, and returns the rest. */
  async #commitFullCards(stream: ConversationStream, text: string): Promise<string> {
    for (;;) {
      const rest = restOf(stream, text);
      const [first = '', ...others] = splitMessageText(rest.text, maxCardTextBytes, byteLength);
      if (others.length === 0) return rest.text;
      const card = (stream.card ??= this.#deps.createCard(stream.target));
      await card.ensureCardCreated();
      const fence = findOpenFence(first);
      const closed = fence ? `${first}\n${fence}` : first;
      const isShown =
        card.phase === 'streaming' && (await card.complete(closed, { isContinued: true })).ok;
      if (!isShown) return rest.text;
      commit(stream, text.slice(0, rest.end(first.length)));
    }
  }
}

function keyOf({ conversationId, subChatId }: Omit<AnswerPlace, 'lane' | 'target'>): string {
  return JSON.stringify([conversationId, subChatId]);
}

function createStream({ conversationId, lane, target }: AnswerPlace): ConversationStream {
  return { conversationId, lane, target, committedText: '', streamedText: '', activity: '' };
}

function commit(stream: ConversationStream, text: string): void {
  stream.committedText = text;
  stream.card = undefined;
}

/**
 * Returns what earlier cards don't show. An answer that was rewritten starts again. `end` converts a length of the rest
 * into a length of the whole text.
 */
function restOf(
  { committedText }: ConversationStream,
  text: string,
): { text: string; end: (length: number) => number } {
  const start = text.startsWith(committedText) ? committedText.length : 0;
  const rest = withoutBlankStart(text.slice(start));
  // A block of code that spans two cards is opened again.
  const fence = rest && findOpenFence(text.slice(0, start));
  const opening = fence ? `${fence}\n` : '';
  const offset = text.length - rest.length - opening.length;
  return { text: opening + rest, end: (length) => offset + length };
}
