import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';

/**
 * Tracks the runs that the agent starts by itself, such as its reaction to a finished background command, and
 * buffers their output until a turn takes it.
 */
export class PassiveRuns {
  /** The kind of the SDK's current run. It is known from the run's first model request until its result. */
  #run: 'none' | 'requested' | 'passive' = 'none';
  #buffer: SdkMessage[] | undefined;

  get isRunning(): boolean {
    return this.#run === 'passive';
  }

  get hasOutput(): boolean {
    return this.#buffer !== undefined;
  }

  /**
   * Returns true if this request starts a passive run. Only the first request of a run counts, because the
   * requests of sub-agents carry no turn id either.
   */
  noteModelRequest(turnId: string | undefined): boolean {
    if (this.#run !== 'none') return false;
    this.#run = turnId === undefined ? 'passive' : 'requested';
    return this.isRunning;
  }

  noteResult(): void {
    this.#run = 'none';
  }

  /** Starts buffering. Runs that no turn has taken yet become one turn, so their results are dropped. */
  startBuffering(): void {
    this.#buffer = (this.#buffer ?? []).filter(({ type }) => type !== 'result');
  }

  buffer(message: SdkMessage): void {
    this.#buffer?.push(message);
  }

  takeOutput(): SdkMessage[] {
    const messages = this.#buffer ?? [];
    this.#buffer = undefined;
    return messages;
  }
}
