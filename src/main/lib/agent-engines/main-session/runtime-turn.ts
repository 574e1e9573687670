import { AsyncInputQueue } from '#shared/async/async-input-queue.ts';
import type { ModelRetry, PromptMessage } from '#platform/agent-sdk/options.ts';
import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';
import { SteeringCommands } from './steering-commands.ts';

export interface TurnListener {
  /** By which everything outside the engine knows the turn. */
  hostTurnId: string;
  /** Also hears, until the next turn, what the agent says after this one. */
  onSessionEvent?: (message: SdkMessage) => void;
  /** A request to the model failed and is about to be repeated. */
  onModelRetry?: (retry: ModelRetry) => void;
}

export interface TurnRequest extends TurnListener {
  message: PromptMessage;
}

export type TurnOutcome = 'completed' | 'interrupted' | 'rewound';

/** One turn of a conversation while it is open. */
export class RuntimeTurn {
  readonly hostTurnId: string;
  readonly listener: TurnListener;
  /**
   * What the agent says in this turn. It ends after the one "result"; without it only when the agent could
   * not be stopped, and with an error when the agent broke down.
   */
  readonly output = new AsyncInputQueue<SdkMessage>();
  readonly steering = new SteeringCommands();
  /** Nobody wrote to the agent: it answers to the end of something that ran in the background. */
  readonly isPassive: boolean;
  isInterrupted = false;
  hasObservedProtocol = false;
  resultReceived = false;

  constructor(listener: TurnListener, { isPassive = false } = {}) {
    this.hostTurnId = listener.hostTurnId;
    this.listener = listener;
    this.isPassive = isPassive;
  }

  receive(message: SdkMessage): void {
    this.hasObservedProtocol = true;
    const isResult = message.type === 'result';
    // Whoever pressed stop wants to read no more, but the reader has to learn that it is over.
    const isWanted = isResult || !this.isInterrupted;
    if (isWanted && !this.output.isClosed) this.output.push(message);
    if (!isResult) return;
    this.resultReceived = true;
    this.output.close();
  }
}
