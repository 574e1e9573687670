import { Emitter } from '#shared/async/emitter.ts';
import { isCancelled } from '#renderer/platform/rpc/error-classifiers.ts';
import type { Track } from '../tracking.ts';

interface Deps {
  track: Track;
  isCurrent: () => boolean;
}

interface ResourceState {
  /** The keys of the running actions. */
  running: ReadonlySet<string>;
  hasFailed: boolean;
}

interface ResourceAction {
  /** No second action with the same key starts while one runs. */
  key: string;
  action: string;
  perform: () => Promise<unknown>;
  /** Reads the changed resources again, and throws if the change cannot be seen there. */
  verify: () => Promise<unknown>;
}

/** Changes what belongs to the assistant, and makes sure that the change has happened. */
export class ResourceActions {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  #state: ResourceState = { running: new Set(), hasFailed: false };

  readonly subscribe = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly getState = (): ResourceState => this.#state;

  /** Returns whether the change has happened. */
  async runAssistantResourceAction({
    key,
    action,
    perform,
    verify,
  }: ResourceAction): Promise<boolean> {
    const { track, isCurrent } = this.#deps;
    if (!isCurrent() || this.#state.running.has(key)) return false;
    track('PERSONAL_ASSISTANT_ACTION_CLK', { action, surface: 'resources' });
    this.#set({ running: new Set(this.#state.running).add(key), hasFailed: false });
    try {
      await perform();
      if (!isCurrent()) return false;
      await verify();
      if (!isCurrent()) return false;
      track('PERSONAL_ASSISTANT_RESULT', { action, result: 'success' });
      return true;
    } catch (error) {
      if (!isCurrent()) return false;
      track('PERSONAL_ASSISTANT_RESULT', { action, result: 'failed' });
      this.fail();
      if (!isCancelled(error)) await verify().catch(() => {});
      return false;
    } finally {
      const running = new Set(this.#state.running);
      running.delete(key);
      this.#set({ running });
    }
  }

  /** Shows that the last change has failed, until the next one begins. */
  fail(): void {
    this.#set({ hasFailed: true });
  }

  #set(change: Partial<ResourceState>): void {
    this.#state = { ...this.#state, ...change };
    this.#changed.emit();
  }
}
