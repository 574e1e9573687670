import type { Dispose } from '#shared/async/disposable.ts';

interface RuntimeScope {
  runtimeId: string;
  generation: number;
}

export interface RemoteDevice {
  deviceId: string;
  deviceState?: { status: string; scope: RuntimeScope };
  capability?: { enabled: boolean; ready: boolean; scope: RuntimeScope };
}

interface TaskRoute {
  type: string;
  taskRef?: { deviceId: string };
  expectedScope?: RuntimeScope;
}

interface OfflineRouteDeps {
  /** Returns the sidebar's scope, or undefined unless remote tasks are on and their directory feeds the sidebar. */
  getSidebarScope: () => RuntimeScope | undefined;
  getDevices: () => readonly RemoteDevice[];
  /** Fires when the devices or the sidebar's state change. */
  onChange: (listener: () => void) => Dispose;
  /** Returns the same object until the route changes. */
  getRoute: () => TaskRoute;
  /** Opens a new task unless `isCurrent` fails first, and returns whether it did. */
  goHome: (isCurrent: () => boolean) => Promise<boolean>;
  notify: (text: `taskEnvironment.${'offline' | 'unavailable'}ReturnHome`) => void;
}

/** Leaves the view of a remote task when the device that runs it is gone, until disposed. */
export function watchOfflineCloudTaskRoutes(deps: OfflineRouteDeps): Dispose {
  const handled = new Set<TaskRoute>();
  let isStopped = false;
  const resolveOfflineTaskRoute = async (): Promise<void> => {
    const route = deps.getRoute();
    const status = findOutage(route, deps);
    if (!status || handled.has(route)) return;
    handled.add(route);
    const isCurrent = (): boolean =>
      !isStopped && deps.getRoute() === route && findOutage(route, deps) !== undefined;
    const hasLeft = await deps.goHome(isCurrent).catch(() => false);
    handled.delete(route);
    if (hasLeft) deps.notify(`taskEnvironment.${status}ReturnHome`);
  };
  const unsubscribe = deps.onChange(() => void resolveOfflineTaskRoute());
  void resolveOfflineTaskRoute();
  return () => {
    isStopped = true;
    unsubscribe();
  };
}

function findOutage(route: TaskRoute, { getSidebarScope, getDevices }: OfflineRouteDeps) {
  if (route.type !== 'cloud-task') return undefined;
  const { deviceState, capability } =
    getDevices().find(({ deviceId }) => deviceId === route.taskRef?.deviceId) ?? {};
  if (!deviceState || !capability?.enabled || !capability.ready) return undefined;
  const { status, scope } = deviceState;
  const isSameRuntime = [getSidebarScope(), capability.scope, route.expectedScope ?? scope].every(
    (other) => other?.runtimeId === scope.runtimeId && other.generation === scope.generation,
  );
  return isSameRuntime && (status === 'offline' || status === 'unavailable') ? status : undefined;
}
