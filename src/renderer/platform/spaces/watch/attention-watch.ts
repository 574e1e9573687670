import type { WatchNotice } from '#shared/spaces/watch.ts';
import { type CollaborationClientError, createGuardFailure } from './collaboration-client-error.ts';
import type { Watch, WatchClient } from './watch.ts';
import type { AttentionView, ConversationAddress } from './watch-transport.ts';

export interface AttentionOptions {
  /** Receives the conversations with news that the user has not seen. */
  onUpdate: (unread: readonly ConversationAddress[]) => void;
}

interface AttentionClient extends WatchClient {
  observeAttentionStage: <Result>(
    watch: AttentionWatch,
    contextId: string,
    stage: string,
    step: () => Promise<Result>,
  ) => Promise<Result>;
}

/** Shows which spaces have news. */
export class AttentionWatch implements Watch {
  readonly kind = 'attention';
  disposed = false;
  readonly #client: AttentionClient;
  readonly #options: AttentionOptions;
  #reconciledContext: string | undefined;

  constructor(client: AttentionClient, options: AttentionOptions) {
    this.#client = client;
    this.#options = options;
  }

  /** Returns whether the first reading in the context is still to come, which also finds what has happened before. */
  reconcileRequired(contextId: string): boolean {
    return this.#reconciledContext !== contextId;
  }

  invalidatedBy({ fullRefresh, scopes }: WatchNotice): boolean {
    return fullRefresh || scopes.some((scope) => scope === 'attention' || scope === 'members');
  }

  read(contextId: string, signal: AbortSignal): Promise<AttentionView> {
    const stage = this.reconcileRequired(contextId) ? 'reconcile' : 'list';
    return this.#client.observeAttentionStage(this, contextId, stage, () =>
      this.#client.transport.readAttention({ contextId }, signal),
    );
  }

  validate(result: unknown, contextId: string): void {
    if ((result as AttentionView).contextId !== contextId)
      throw createGuardFailure('view_context_mismatch');
  }

  apply(result: unknown): void {
    const { contextId, unread } = result as AttentionView;
    this.#reconciledContext = contextId;
    if (!this.disposed) this.#options.onUpdate(unread);
  }

  /** A mark that is missing for a while disturbs nobody. */
  fail(_error: CollaborationClientError): void {}

  notifyResume(): void {
    this.#client.resumeWatches();
  }

  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    this.#client.removeWatch(this);
  }
}
