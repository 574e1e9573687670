import type { SdkCommandLifecycle } from '#shared/model-api/sdk-messages.ts';

/** Reports what happens to a steered message. Exactly one of `onHandled` and `onUnhandled` is called. */
export interface SteeringOutcome {
  /** Stores the message right before the agent takes it. If this rejects, the agent never reads the message. */
  onClaim?: () => Promise<void>;
  /** Called once the agent has the message. The output that follows answers it too. */
  onDispatched?: () => void;
  onHandled: () => void;
  onUnhandled: (code: SteeringFailureCode, message: string) => void;
}

const messages = {
  steer_cancelled: 'The running turn was interrupted before this steering message completed.',
  turn_ended_unhandled: 'The target turn ended before this steering message could be confirmed.',
};

export type SteeringFailureCode = keyof typeof messages;

/** Tracks the steered messages of one turn until each is settled. */
export class SteeringCommands {
  readonly #waiting = new Map<string, SteeringOutcome>();

  add(uuid: string, outcome: SteeringOutcome): void {
    this.#waiting.set(uuid, outcome);
  }

  /** Returns whether the agent may read the message. It may not once the message is settled or cannot be stored. */
  async claim(uuid: string): Promise<boolean> {
    const outcome = this.#waiting.get(uuid);
    if (!outcome) return false;
    try {
      await outcome.onClaim?.();
      return true;
    } catch {
      return false;
    }
  }

  /** Applies a lifecycle report. A late report on a settled message is ignored. */
  report({ command_uuid: uuid, state }: SdkCommandLifecycle): void {
    const outcome = this.#waiting.get(uuid);
    if (state === 'started') {
      outcome?.onDispatched?.();
      return;
    }
    this.#waiting.delete(uuid);
    if (state === 'completed') outcome?.onHandled();
    else outcome?.onUnhandled('turn_ended_unhandled', messages.turn_ended_unhandled);
  }

  settle(code: SteeringFailureCode): void {
    const unsettled = [...this.#waiting.values()];
    this.#waiting.clear();
    for (const outcome of unsettled) outcome.onUnhandled(code, messages[code]);
  }
}
