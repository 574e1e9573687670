import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';

/** The number of calls that a turn may make in a row without a prompt. */
const maxUnaskedCalls = 200;
/** The number of identical calls in a row that triggers a prompt. */
const maxRepeatedCalls = 25;
const maxRecentTools = 30;

interface TurnState {
  unaskedCalls: number;
  recentTools: string[];
  lastCall: string;
  repeatedCalls: number;
}

/** Detects a runaway agent in every permission mode. The counts are dropped with their turn. */
export class ToolBudget {
  readonly #turns = new WeakMap<object, TurnState>();

  /** Counts a call. Returns the limit and the latest tools when the call has reached it, and starts a new count. */
  countCall(turn: object, toolName: string): PendingInteraction['budget'] {
    const state = this.#stateOf(turn);
    state.unaskedCalls += 1;
    state.recentTools = [...state.recentTools, toolName].slice(-maxRecentTools);
    if (state.unaskedCalls < maxUnaskedCalls) return undefined;
    this.reset(turn);
    return { limit: maxUnaskedCalls, recentTools: state.recentTools };
  }

  /** Returns the number of identical calls in a row when a prompt is due, and 0 otherwise. */
  countRepetitions(turn: object, toolName: string, input: Record<string, unknown>): number {
    const state = this.#stateOf(turn);
    const call = canonicalJsonDigest([toolName, input]);
    state.repeatedCalls = state.lastCall === call ? state.repeatedCalls + 1 : 1;
    state.lastCall = call;
    return state.repeatedCalls % maxRepeatedCalls === 0 ? state.repeatedCalls : 0;
  }

  /** Restarts the count of unprompted calls, because the user is being asked. */
  reset(turn: object): void {
    this.#stateOf(turn).unaskedCalls = 0;
  }

  #stateOf(turn: object): TurnState {
    const state = this.#turns.get(turn) ?? {
      unaskedCalls: 0,
      recentTools: [],
      lastCall: '',
      repeatedCalls: 0,
    };
    this.#turns.set(turn, state);
    return state;
  }
}
