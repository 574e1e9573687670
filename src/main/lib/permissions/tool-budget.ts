import { jsonDigest } from '#main/lib/system/digest.ts';

/** So many calls may follow each other in a turn without anybody being asked. */
const maxUnaskedCalls = 200;
/** So often may one call follow itself. */
const maxRepeatedCalls = 25;

interface TurnState {
  unaskedCalls: number;
  lastCall: string;
  repeatedCalls: number;
}

/** An agent that goes in circles must not do so for ever, whatever it is allowed. */
export class ToolBudget {
  /** Of each turn, since somebody has last looked at what it does. */
  readonly #turns = new WeakMap<object, TurnState>();

  /** True when a person should look at the turn before it makes this call. */
  isSpent(turn: object): boolean {
    const state = this.#stateOf(turn);
    state.unaskedCalls += 1;
    if (state.unaskedCalls < maxUnaskedCalls) return false;
    this.noteLook(turn);
    return true;
  }

  /** How often the turn makes this very call in a row, once that is too often; 0 before. */
  countRepetitions(turn: object, toolName: string, input: Record<string, unknown>): number {
    const state = this.#stateOf(turn);
    const call = jsonDigest([toolName, input]);
    state.repeatedCalls = state.lastCall === call ? state.repeatedCalls + 1 : 1;
    state.lastCall = call;
    return state.repeatedCalls % maxRepeatedCalls === 0 ? state.repeatedCalls : 0;
  }

  /** Somebody is being asked about one of its calls. */
  noteLook(turn: object): void {
    this.#stateOf(turn).unaskedCalls = 0;
  }

  #stateOf(turn: object): TurnState {
    const state = this.#turns.get(turn) ?? { unaskedCalls: 0, lastCall: '', repeatedCalls: 0 };
    this.#turns.set(turn, state);
    return state;
  }
}
