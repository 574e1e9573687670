import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type {
  SidebarChange,
  SidebarLayout,
  SidebarProject,
  SidebarTask,
} from '#shared/sidebar/sidebar-records.ts';
import { isIdentityStale } from '../rpc/error-classifiers.ts';

/** Everything the sidebar shows. Another object after each change. */
export interface SidebarContent {
  tasks: ReadonlyMap<string, SidebarTask>;
  projects: readonly SidebarProject[];
  layout: SidebarLayout;
}

interface Subscription {
  unsubscribe(): void;
}

interface Deps {
  subscribe(handlers: {
    onData: (change: SidebarChange) => void;
    onError: (error: unknown) => void;
  }): Subscription;
}

/** Keeps up with the main process from the first reader on, for as long as the identity is signed in. */
export class SidebarStore {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  #subscription: Subscription | undefined;
  #content: SidebarContent | undefined;
  #error: unknown;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly subscribe = (listener: () => void): Dispose => {
    if (!this.#subscription) this.retry();
    return this.#changed.on(listener);
  };

  /** Undefined until it is known. */
  readonly getContent = (): SidebarContent | undefined => this.#content;

  readonly getError = (): unknown => this.#error;

  retry(): void {
    this.#subscription?.unsubscribe();
    this.#error = undefined;
    let isFirst = true;
    this.#subscription = this.#deps.subscribe({
      onData: (change) => {
        if (isFirst) this.#content = undefined;
        isFirst = false;
        this.apply(change);
      },
      onError: (error) => {
        if (isIdentityStale(error)) return;
        this.#error = error;
        this.#changed.emit();
      },
    });
    this.#changed.emit();
  }

  /** Also for what the main process is about to confirm. */
  apply({ tasks = [], removedTaskIds = [], projects, layout }: SidebarChange): void {
    const before = this.#content;
    const known = layout ?? before?.layout;
    if (!known) return;
    const next = new Map(before?.tasks);
    for (const task of tasks) next.set(task.id, task);
    for (const id of removedTaskIds) next.delete(id);
    this.#content = { tasks: next, projects: projects ?? before?.projects ?? [], layout: known };
    this.#changed.emit();
  }
}
