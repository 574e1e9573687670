import type { WatchNotice } from '#shared/spaces/watch.ts';
import { type CollaborationClientError, createGuardFailure } from './collaboration-client-error.ts';
import type { Watch, WatchClient } from './watch.ts';
import type { AskHumanView } from './watch-transport.ts';

export interface AskHumanOptions {
  cardId: string;
  spaceId: string;
  /** The message that holds the card. */
  turnId: string;
  onUpdate: (view: AskHumanView, options: { signal: AbortSignal }) => void;
}

interface AskHumanClient extends Omit<WatchClient, 'transport'> {
  getAskHumanView: (
    input: { contextId: string; cardId: string; spaceId: string; turnId: string },
    signal: AbortSignal,
  ) => Promise<AskHumanView>;
}

const relevantScopes = ['cards', 'status', 'operations'];

/** Shows whether a question of the assistant still waits for an answer. */
export class AskHumanViewWatch implements Watch {
  readonly kind = 'ask_human';
  disposed = false;
  readonly #client: AskHumanClient;
  readonly #options: AskHumanOptions;
  readonly #ending = new AbortController();

  constructor(client: AskHumanClient, options: AskHumanOptions) {
    this.#client = client;
    this.#options = options;
  }

  invalidatedBy({ fullRefresh, scopes }: WatchNotice): boolean {
    return fullRefresh || scopes.some((scope) => relevantScopes.includes(scope));
  }

  read(contextId: string, signal: AbortSignal): Promise<AskHumanView> {
    const { cardId, spaceId, turnId } = this.#options;
    const input = { contextId, cardId, spaceId, turnId };
    const either = AbortSignal.any([signal, this.#ending.signal]);
    return this.#client.bounded((limit) => this.#client.getAskHumanView(input, limit), either);
  }

  validate(result: unknown, contextId: string): void {
    if ((result as AskHumanView).contextId !== contextId)
      throw createGuardFailure('view_context_mismatch');
  }

  apply(result: unknown, signal: AbortSignal): void {
    this.#options.onUpdate(result as AskHumanView, { signal });
  }

  /** The card stays as it is until it can be read again. */
  fail(_error: CollaborationClientError): void {}

  notifyResume(): void {
    this.#client.resumeWatches();
  }

  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    this.#ending.abort();
    this.#client.removeWatch(this);
  }
}
