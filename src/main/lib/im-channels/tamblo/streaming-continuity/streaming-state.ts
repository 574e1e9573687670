import { shortId } from '#shared/bound-logger.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type AICard, finishAICard } from '../cards/ai-card.ts';
import { hideMarkers } from '../media/reply-markers.ts';

/** How far the answer of a conversation is shown on its cards. */
export interface StreamingState {
  /** The turn that the state belongs to. */
  turnKey: string | undefined;
  /** The card that is being written. */
  card: AICard | undefined;
  cardHasContent: boolean;
  lastPushedContent: string;
  /** Whether a tool call has ended the last card. */
  toolInterrupted: boolean;
  /** The position in the turn's answer at which the text of the current card starts. */
  textOffset: number;
  /** The turn's answer when its text was last shown, over all cards. */
  lastFullText: string;
  /** The length of the turn's answer when it was last seen. */
  lastFullTextLen: number;
}

/** How much of each turn's answer the user sees, over all its cards. */
const displayedLengths = new Map<string, number>();

export function createStreamingState(): StreamingState {
  return {
    turnKey: undefined,
    card: undefined,
    cardHasContent: false,
    lastPushedContent: '',
    toolInterrupted: false,
    textOffset: 0,
    lastFullText: '',
    lastFullTextLen: 0,
  };
}

export function recordDisplayedLength(turnKey: string, length: number): void {
  displayedLengths.set(turnKey, length);
}

export function forgetDisplayedLength(turnKey: string): void {
  displayedLengths.delete(turnKey);
}

/** Makes the state belong to the turn. A card that the previous turn has left open is finished first. */
export async function alignStreamingStateToTurn(
  state: StreamingState,
  turnKey: string,
  log: CategoryLogger,
): Promise<void> {
  const { turnKey: previous, card, textOffset, lastPushedContent } = state;
  if (previous === turnKey) return;
  if (previous !== undefined) {
    log.warn('Streaming state carried over from previous turn, finalizing its card', {
      previousTurn: shortId(previous),
      turn: shortId(turnKey),
      textOffset,
      cardId: card?.outTrackId,
    });
    // The state is reset before the wait, so that nothing else writes to the card.
    Object.assign(state, createStreamingState());
    forgetDisplayedLength(previous);
    state.turnKey = turnKey;
    if (card) await finishAICard(card, hideMarkers(lastPushedContent), log);
    return;
  }
  state.turnKey = turnKey;
}

/** Moves the start of a new card past the text that the turn's earlier cards already show. */
export function reconcileTextOffset(state: StreamingState, log: CategoryLogger): void {
  const { turnKey, cardHasContent, textOffset, card } = state;
  if (turnKey === undefined || cardHasContent) return;
  const displayedLength = displayedLengths.get(turnKey) ?? 0;
  if (displayedLength <= textOffset) return;
  log.error(
    'Streaming card starts before already displayed text, repairing offset to avoid duplicate content',
    { turn: shortId(turnKey), textOffset, displayedLength, cardId: card?.outTrackId },
  );
  state.textOffset = displayedLength;
  state.lastFullTextLen = Math.max(state.lastFullTextLen, displayedLength);
}
