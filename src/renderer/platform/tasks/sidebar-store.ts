import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type {
  SidebarChange,
  SidebarLayout,
  SidebarProject,
  SidebarTask,
} from '#shared/sidebar/sidebar-records.ts';
import { isIdentityStale } from '../rpc/error-classifiers.ts';

/** An immutable snapshot of everything that the sidebar shows. */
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

/** Mirrors the main process's sidebar data, from the first subscriber until the identity signs out. */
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

  /** Returns the current content, or undefined while it is loading. */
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

  /** Applies a change, either from the main process or optimistically. */
  apply({ tasks = [], removedTaskIds = [], projects, layout }: SidebarChange): void {
    const before = this.#content;
    const known = newerLayout(before?.layout, layout);
    if (!known) return;
    const next = new Map(before?.tasks);
    for (const task of tasks) next.set(task.id, task);
    for (const id of removedTaskIds) next.delete(id);
    this.#content = { tasks: next, projects: projects ?? before?.projects ?? [], layout: known };
    this.#changed.emit();
  }
}

/** The reply to a change may arrive after the subscription has already delivered a later layout. */
function newerLayout(known?: SidebarLayout, received?: SidebarLayout): SidebarLayout | undefined {
  if (!known || !received) return received ?? known;
  const isOlder =
    received.revision < known.revision ||
    received.projectOrderRevision < known.projectOrderRevision;
  return isOlder ? known : received;
}
