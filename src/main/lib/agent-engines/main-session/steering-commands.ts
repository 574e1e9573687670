import type { SdkCommandLifecycle } from '#shared/model-api/sdk-messages.ts';

/** What becomes of a message that was sent into a running turn. One of the last two is called, once. */
export interface SteeringOutcome {
  /** The model is about to read it. */
  onDispatched?: () => void;
  onHandled: () => void;
  onUnhandled: (code: SteeringFailureCode, message: string) => void;
}

const messages = {
  steer_cancelled: 'The running turn was interrupted before this steering message completed.',
  turn_ended_unhandled: 'The target turn ended before this steering message could be confirmed.',
};

export type SteeringFailureCode = keyof typeof messages;

/** The messages that were sent into one turn, as long as nobody knows what became of them. */
export class SteeringCommands {
  readonly #waiting = new Map<string, SteeringOutcome>();

  add(uuid: string, outcome: SteeringOutcome): void {
    this.#waiting.set(uuid, outcome);
  }

  /** A report on a message that is settled already changes nothing. */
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
