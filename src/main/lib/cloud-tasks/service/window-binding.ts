import { identityProcedure, type RpcContext } from '#main/rpc/trpc.ts';
import type { Page, ShellWindow } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { getCloudAdmission } from '../admission/cloud-admission.ts';
import { getCloudContext } from '../connection/cloud-context.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { capabilitiesChanged } from './capabilities.ts';
import type { CloudTaskService } from './cloud-task-service.ts';
import { getCloudTasks } from './start.ts';

export type BoundWindow = Pick<ShellWindow, 'id' | 'onClosed'> & {
  readonly page: Pick<Page, 'onNavigated'>;
};

interface Deps {
  tasks: Pick<CloudTaskService, 'registerWindow' | 'reloadWindow' | 'closeWindow'>;
  onAuthorizationChanged: (listener: () => void) => Dispose;
  cancelAdmission: (owner: string) => void;
}

/** Connects windows with the service, each from its first call until it closes. */
export class CloudTaskWindowBinding {
  readonly #deps: Deps;
  readonly #sinks = new Map<string, () => void>();
  #unfollow: Dispose | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  isBound(owner: string): boolean {
    return this.#sinks.has(owner);
  }

  /** Calls the sink when the background tasks in the sidebar belong to somebody else. Returns the function that unbinds. */
  bindCloudTaskWindow(window: BoundWindow, sink: () => void): Dispose {
    const { tasks, onAuthorizationChanged, cancelAdmission } = this.#deps;
    const owner = String(window.id);
    this.#unfollow ??= onAuthorizationChanged(() => this.#sinks.forEach((notify) => notify()));
    this.#sinks.set(owner, sink);
    tasks.registerWindow(owner);
    const unbind = (): void => {
      if (!this.#sinks.delete(owner)) return;
      disposeAll(stops);
      cancelAdmission(owner);
      if (this.#sinks.size === 0) {
        this.#unfollow?.();
        this.#unfollow = undefined;
      }
      tasks.closeWindow(owner);
    };
    const stops = [
      window.page.onNavigated(() => tasks.reloadWindow(owner)),
      window.onClosed(unbind),
    ];
    return unbind;
  }
}

let binding: CloudTaskWindowBinding | undefined;

/** Returns the name under which the services know the calling window. */
export function ownerOf({ caller }: RpcContext): string {
  if (!caller) throw new CloudTaskError('FORBIDDEN');
  binding ??= new CloudTaskWindowBinding({
    tasks: getCloudTasks(),
    onAuthorizationChanged: (listener) => getCloudContext().onSidebarAuthorizationChanged(listener),
    cancelAdmission: (owner) => getCloudAdmission().cancel(owner),
  });
  const owner = String(caller.window.id);
  if (!binding.isBound(owner))
    binding.bindCloudTaskWindow(caller.window, () => capabilitiesChanged.emit());
  return owner;
}

/** A procedure of a window. What it starts belongs to the window until that reloads or closes. */
export const windowProcedure = identityProcedure.use(({ ctx, next }) =>
  next({ ctx: { owner: ownerOf(ctx) } }),
);
