import { CodedError } from '#shared/errors.ts';
import type { CollaborationWatchClient } from '../watch/collaboration-watch-client.ts';
import type { ShownSpace, SpaceMessages } from './space-messages.ts';

export interface TurnState {
  /** True while a stop is on its way. */
  isPending: boolean;
  canStop: boolean;
  /** True if a stop has failed and can be repeated. */
  canRetryStop: boolean;
  /** True while the assistant works. */
  isGenerating: boolean;
  /** True while the conversation cannot be read. */
  isRestoring: boolean;
  /** True while nobody knows whether a message has arrived. */
  isAmbiguous: boolean;
}

interface Deps {
  client: Pick<CollaborationWatchClient, 'stopMessage'>;
  messages: SpaceMessages;
  space: ShownSpace;
}

/** Stops the answer that the assistant is writing. */
export class TurnControl {
  readonly #deps: Deps;
  #stop: { messageId: string; commandId: string; isPending: boolean } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  read(): TurnState {
    const { state, error, outgoing } = this.#deps.messages.getView();
    const { messageId = null } = state?.assistant ?? {};
    const isGenerating = state !== undefined && state.assistant.state !== 'idle';
    const isStopped = this.#stop?.messageId === messageId;
    return {
      isPending: this.#stop?.isPending ?? false,
      canStop: messageId !== null && !isStopped,
      canRetryStop: messageId !== null && isStopped && !this.#stop?.isPending,
      isGenerating,
      isRestoring: !state || error !== undefined,
      isAmbiguous: outgoing.some(({ status }) => status === 'unknown'),
    };
  }

  /** Throws if the answer goes on, or may do so. */
  async stop(): Promise<void> {
    const { state } = this.#deps.messages.getView();
    const { messageId = null } = state?.assistant ?? {};
    if (messageId !== null) await this.#send(messageId, crypto.randomUUID());
  }

  /** Repeats a stop that has failed, under its id. */
  async retryStop(): Promise<void> {
    if (this.#stop) await this.#send(this.#stop.messageId, this.#stop.commandId);
  }

  async #send(messageId: string, commandId: string): Promise<void> {
    const { client, messages, space } = this.#deps;
    const stop = { messageId, commandId, isPending: true };
    this.#stop = stop;
    try {
      const { contextId, conversationId } = await messages.whenLoaded();
      const place = { contextId, spaceId: space.id, conversationId };
      const { status, code } = await client.stopMessage({ ...place, messageId, commandId });
      // An answer that has ended by itself needs no stop.
      if (status !== 'SUCCEEDED' && code !== 'NOT_FOUND') throw new CodedError('STOP_FAILED');
    } finally {
      stop.isPending = false;
    }
  }
}
