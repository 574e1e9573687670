import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudScopeSnapshot } from '../connection/cloud-context.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';

export interface TaskRef {
  scope: CloudScope;
  taskId: string;
}

/** What an operation depends on. Once it is stale, it stays so. */
export interface TaskSource {
  /** Throws `STALE_CONTEXT` once the source is stale. */
  assertCurrent(): void;
  /** Calls the listener once when the source becomes stale. */
  subscribe(listener: () => void): Dispose;
}

/** What is known of a window until it reloads. */
interface WindowState {
  /** The tasks that the window has started, opened, or found in the runs of a schedule. */
  readonly access: Set<string>;
  /** The subscription ids whose first open was reported. */
  readonly observedOpens: Set<string>;
}

/** Knows the windows that use cloud tasks, and which tasks each may use. */
export class CloudTaskWindows {
  readonly #getContext: () => CloudScopeSnapshot;
  readonly #windows = new Map<string, WindowState>();
  readonly #changed = new Emitter();

  constructor(getContext: () => CloudScopeSnapshot) {
    this.#getContext = getContext;
  }

  /** Returns false if the window is known. */
  register(owner: string): boolean {
    if (this.#windows.has(owner)) return false;
    this.#renew(owner);
    return true;
  }

  reload(owner: string): boolean {
    if (!this.#windows.has(owner)) return false;
    this.#renew(owner);
    this.checkSources();
    return true;
  }

  close(owner: string): boolean {
    const isKnown = this.#windows.delete(owner);
    this.checkSources();
    return isKnown;
  }

  /** Forgets what the windows could use, because another identity has taken the place of theirs. */
  reset(): void {
    for (const owner of this.#windows.keys()) this.#renew(owner);
  }

  clear(): void {
    this.#windows.clear();
    this.checkSources();
  }

  /** Tells the holders of sources that are stale by now. */
  checkSources(): void {
    this.#changed.emit();
  }

  admit(owner: string, taskIds: readonly string[]): void {
    for (const taskId of taskIds) this.#windows.get(owner)?.access.add(taskId);
  }

  mayUse(owner: string, taskId: string): boolean {
    return this.#windows.get(owner)?.access.has(taskId) ?? false;
  }

  forgetTask(taskId: string): void {
    for (const { access } of this.#windows.values()) access.delete(taskId);
    this.checkSources();
  }

  /** Returns true for the first open of a view. */
  noteOpen(owner: string, subscriptionId: string): boolean {
    const opens = this.#windows.get(owner)?.observedOpens;
    if (!opens || opens.has(subscriptionId)) return false;
    opens.add(subscriptionId);
    return true;
  }

  isCurrentScope(scope: CloudScope): boolean {
    const { ready, scope: current } = this.#getContext();
    return ready && sameCloudScope(scope, current);
  }

  assertOwner(owner: string, scope: CloudScope): void {
    if (!this.#windows.has(owner)) throw new CloudTaskError('FORBIDDEN');
    if (!this.isCurrentScope(scope)) throw new CloudTaskError('STALE_CONTEXT');
  }

  /** Captures the window and the scope. `check` throws if something else is no longer as it was. */
  capture(owner: string, scope: CloudScope, check: () => void = () => {}): TaskSource {
    this.assertOwner(owner, scope);
    const window = this.#windows.get(owner);
    let isStale = false;
    const isCurrent = (): boolean => {
      try {
        isStale ||= this.#windows.get(owner) !== window || !this.isCurrentScope(scope);
        if (!isStale) check();
      } catch {
        isStale = true;
      }
      return !isStale;
    };
    return {
      assertCurrent: () => {
        if (!isCurrent()) throw new CloudTaskError('STALE_CONTEXT');
      },
      subscribe: (listener) => {
        const notify = (): void => {
          if (isCurrent()) return;
          stop();
          listener();
        };
        const stop = this.#changed.on(notify);
        notify();
        return stop;
      },
    };
  }

  #renew(owner: string): void {
    this.#windows.set(owner, { access: new Set(), observedOpens: new Set() });
  }
}
