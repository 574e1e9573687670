import type { Dispose } from '#shared/async/disposable.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudContext, CloudLease, CloudRequestContext } from './cloud-context.ts';
import { CloudTaskError } from './cloud-task-error.ts';

export type RequestContext = Pick<
  CloudContext,
  'acquireCredential' | 'getScopeSnapshot' | 'isCurrent' | 'subscribeContext'
>;

export interface WindowRequest extends CloudRequestContext {
  /** Throws `STALE_CONTEXT` once the window, the identity or the scope is gone. */
  assertCurrent: () => void;
}

/** Runs what windows ask of the cloud services, each time with a fresh credential. */
export class WindowRequests {
  readonly #context: RequestContext;
  readonly #unsubscribe: Dispose;
  readonly #windows = new Map<string, AbortController>();
  #scope: CloudScope;

  constructor(context: RequestContext) {
    this.#context = context;
    this.#scope = context.getScopeSnapshot().scope;
    this.#unsubscribe = context.subscribeContext(({ ready, scope }) => {
      // A change within the scope, such as a new token, ends nothing.
      if (ready && sameCloudScope(scope, this.#scope)) return;
      this.#scope = scope;
      this.reset();
    });
  }

  async run<Result>(
    owner: string,
    scope: CloudScope,
    operation: (request: WindowRequest) => Promise<Result>,
  ): Promise<Result> {
    const window = this.#windows.get(owner) ?? new AbortController();
    this.#windows.set(owner, window);
    const { signal } = window;
    const lease = await this.#acquire(scope, signal);
    const isCurrent = (): boolean => !signal.aborted && this.#context.isCurrent(lease);
    const assertCurrent = (): void => {
      if (!isCurrent()) throw new CloudTaskError('STALE_CONTEXT');
    };
    assertCurrent();
    try {
      return await operation({ lease, signal, isCurrent, assertCurrent });
    } finally {
      // A caller who has left learns that, and not how the operation ended.
      assertCurrent();
    }
  }

  /** Ends the requests of a window that has closed or reloaded. */
  release(owner: string): void {
    this.#windows.get(owner)?.abort(new CloudTaskError('STALE_CONTEXT'));
    this.#windows.delete(owner);
  }

  reset(): void {
    for (const owner of this.#windows.keys()) this.release(owner);
  }

  dispose(): void {
    this.#unsubscribe();
    this.reset();
  }

  async #acquire(scope: CloudScope, signal: AbortSignal): Promise<CloudLease> {
    const credential = await this.#context.acquireCredential(scope, signal);
    switch (credential.kind) {
      case 'ready':
        return credential.lease;
      case 'error':
        throw new CloudTaskError(credential.code);
      case 'aborted':
        throw new CloudTaskError('STALE_CONTEXT');
      case 'not-ready':
        throw new CloudTaskError('NETWORK_UNAVAILABLE');
    }
  }
}
