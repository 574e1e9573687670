import { randomUUID } from 'node:crypto';
import type { ModelRetry, PromptMessage } from '#platform/agent-sdk/options.ts';
import { AsyncInputQueue } from '#shared/async/async-input-queue.ts';
import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';
import { SteeringCommands, type SteeringFailureCode } from './steering-commands.ts';
import type { StreamState } from './stream-lifecycle.ts';

export interface TurnListener {
  /** Identifies the turn everywhere outside the engine. */
  hostTurnId: string;
  /** Receives the messages that arrive after this turn has completed and before the next one starts. */
  onSessionEvent?: (message: SdkMessage) => void;
  /** Called before a failed model request is retried. */
  onModelRetry?: (retry: ModelRetry) => void;
}

export interface TurnRequest extends TurnListener {
  message: PromptMessage;
}

export type TurnOutcome = 'completed' | 'interrupted' | 'rewound';

/** The open turn of a `QueryRuntime`. */
export class RuntimeTurn {
  readonly hostTurnId: string;
  readonly listener: TurnListener;
  /**
   * Yields the turn's messages and ends after the "result" message. It ends without one if the agent could not
   * be interrupted, and throws if the runtime fails.
   */
  readonly output = new AsyncInputQueue<SdkMessage>();
  readonly steering = new SteeringCommands();
  readonly stream: StreamState = { id: randomUUID(), startedAt: Date.now(), messageCount: 0 };
  /** True if the agent started the turn by itself, after a background task finished. */
  readonly isPassive: boolean;
  isInterrupted = false;
  resultReceived = false;
  failure: { error: unknown } | undefined;

  constructor(listener: TurnListener, { isPassive = false } = {}) {
    this.hostTurnId = listener.hostTurnId;
    this.listener = listener;
    this.isPassive = isPassive;
  }

  receive(message: SdkMessage): void {
    this.stream.messageCount++;
    this.stream.lastMessageType = message.type;
    const isResult = message.type === 'result';
    // After an interrupt only the result is delivered, so that the reader learns that the turn is over.
    const isWanted = isResult || !this.isInterrupted;
    if (isWanted && !this.output.isClosed) this.output.push(message);
    if (!isResult) return;
    this.resultReceived = true;
    this.output.close();
  }

  fail(error: unknown): void {
    this.failure = { error };
    this.output.fail(error);
  }

  /** Ends the output and settles the pending steering commands with the given code. */
  close(steeringCode: SteeringFailureCode): void {
    this.steering.settle(steeringCode);
    this.output.close();
  }
}
