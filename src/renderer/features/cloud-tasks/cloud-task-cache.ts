import type { CloudSessionSnapshot } from '#main/lib/cloud-tasks/provider/cloud-session-provider.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { mergeTaskChange } from '#shared/cloud-tasks/task-changes.ts';
import { CloudTaskLoadRecovery } from './load-recovery.ts';

interface Options {
  rpc: Pick<RpcApi['cloudTasks'], 'openTask' | 'refreshTask' | 'closeTask' | 'taskChanges'>;
  scope: CloudScope;
  taskId: string;
}

/** Holds what the window knows of one task in the background, and keeps it current while the task is open. */
export class CloudTaskCache {
  readonly #options: Options;
  readonly #changed = new Emitter();
  readonly #recovery: CloudTaskLoadRecovery;
  #subscriptionId: string | undefined;
  #snapshot: CloudSessionSnapshot | undefined;
  #error: unknown;

  constructor(options: Options) {
    this.#options = options;
    this.#recovery = new CloudTaskLoadRecovery({
      isCurrent: () => this.#subscriptionId !== undefined,
      retry: () => void this.refresh(),
    });
  }

  readonly subscribe = (listener: () => void): Dispose => this.#changed.on(listener);

  /** Returns the newest snapshot that can be shown, also after the connection was lost. */
  readonly getLoaded = (): CloudSessionSnapshot | undefined => this.#snapshot;

  /** Returns why nothing can be shown. */
  readonly getError = (): unknown => this.#error;

  /** Follows the task until it is disposed. */
  open(): Dispose {
    const { rpc, scope, taskId } = this.#options;
    const subscriptionId = crypto.randomUUID();
    this.#subscriptionId = subscriptionId;
    let latest: CloudSessionSnapshot | undefined;
    const changes = rpc.taskChanges.subscribe(
      { subscriptionId },
      {
        onData: (change) => {
          if (change.subscriptionId !== subscriptionId) return;
          latest = mergeTaskChange(latest, change);
          this.#receive(latest);
        },
        onError: (error) => this.#fail(error),
      },
    );
    void this.#load(rpc.openTask);
    return () => {
      this.#subscriptionId = undefined;
      this.#recovery.reset();
      changes.unsubscribe();
      // A window that has closed has no views left.
      rpc.closeTask.mutate({ scope, taskId, subscriptionId }).catch(() => {});
    };
  }

  /** Loads the task again after a failure. */
  async refresh(): Promise<void> {
    this.#error = undefined;
    this.#changed.emit();
    await this.#load(this.#options.rpc.refreshTask);
  }

  /** Resolves when there is something to show. */
  whenLoaded(): Promise<CloudSessionSnapshot> {
    return new Promise((resolve) => {
      const check = (): boolean => {
        if (this.#snapshot) resolve(this.#snapshot);
        return this.#snapshot !== undefined;
      };
      if (check()) return;
      const stop = this.#changed.on(() => {
        if (check()) stop();
      });
    });
  }

  async #load({ mutate }: Options['rpc']['openTask']): Promise<void> {
    const { scope, taskId } = this.#options;
    const subscriptionId = this.#subscriptionId;
    if (!subscriptionId) return;
    const before = this.#snapshot;
    try {
      const snapshot = await mutate({ scope, taskId, subscriptionId });
      // A change that has arrived meanwhile is newer.
      if (subscriptionId === this.#subscriptionId && before === this.#snapshot) {
        this.#receive(snapshot);
      }
    } catch (error) {
      if (subscriptionId === this.#subscriptionId) this.#fail(error);
    }
  }

  #receive(snapshot: CloudSessionSnapshot): void {
    const { state, errorCode, view } = snapshot;
    if (state === 'ready' || view.projection.messages.length > 0) {
      this.#recovery.reset();
      this.#error = undefined;
      this.#snapshot = snapshot;
    } else if (state !== 'idle' && state !== 'loading') {
      // The main process has tried several times.
      this.#error = new Error(errorCode ?? 'NETWORK_UNAVAILABLE');
    }
    this.#changed.emit();
  }

  #fail(error: unknown): void {
    if (this.#recovery.schedule(error)) return;
    this.#error = error;
    this.#changed.emit();
  }
}
