import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import type { TaskProcessRoleRegistry } from '#main/lib/system/platform/task-process-roles.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import {
  APP_MAIN_FILE,
  APP_SERVICE_FILE,
  APP_SERVICE_ID,
  createInstalledOwnerId,
} from '../constants.ts';
import { resolveTrustedBundle, resolveTrustedPackageRoot } from '../packages/package-files.ts';
import type { CapabilityContext, CapabilityHandler } from '../runtime/app-runtime.ts';
import type { WorkerRequest } from '../runtime/placement/worker-placement.ts';
import type {
  ActivationAdapter,
  ActivationRequest,
  OwnerSnapshot,
  RuntimeProjection,
  RuntimeSource,
} from '../runtime/runtime-host.ts';
import type { RuntimePolicyResolver } from '../runtime/placement/runtime-policy.ts';
import type { WorkerEvent } from '../runtime/worker-events.ts';
import { type InstalledApp, isSameInstallation } from './installed-app.ts';

/** The global variable through which the code of an application reaches the host. */
const sdkGlobalName = 'nuvikwork';

/** Serves one capability, such as "data", to application code. */
export type AppCapability = (
  app: InstalledApp,
  operation: string,
  payload: unknown,
  context: CapabilityContext,
) => unknown;

export interface RuntimeChange {
  readonly app: InstalledApp;
  readonly isRunning: boolean;
}

interface SourceDeps {
  readonly findInstalled: (appId: string) => InstalledApp | undefined;
  /** The capabilities that every application may use. */
  readonly capabilities: ReadonlyMap<string, AppCapability>;
  /** Called when the code of an application has started, and when it has ended. */
  readonly onRuntimeChanged: (change: RuntimeChange) => void;
  /** Called with each event of a running application. What caches the state of its workers drops it then. */
  readonly onWorkerEvent: (app: InstalledApp | undefined, event: WorkerEvent) => void;
  readonly getSnapshot: (ownerId: string) => OwnerSnapshot | undefined;
  readonly processes: Pick<TaskProcessRoleRegistry, 'register'>;
  readonly tracking: Pick<TrackingService, 'trackEvent'>;
  readonly runtimePolicy?: RuntimePolicyResolver;
  readonly log: CategoryLogger;
}

/** Tells the runtime host what to run for an installed application, and connects its workers with the host. */
export class InstalledAppRuntimeSource implements ActivationAdapter<InstalledApp> {
  readonly #deps: SourceDeps;
  readonly #processLists = new Map<string, Dispose>();

  constructor(deps: SourceDeps) {
    this.#deps = deps;
  }

  dispose(): void {
    disposeAll(this.#processLists.values());
    this.#processLists.clear();
  }

  readonly resolveSource = async (app: InstalledApp): Promise<RuntimeSource> => {
    const { appId, installationId, operationId, manifest } = app;
    const packageRoot = await resolveTrustedPackageRoot(app.packageRoot);
    const policy = this.#deps.runtimePolicy?.resolveInstalled(app);
    const common = {
      appId,
      installationId,
      packageRoot,
      globalName: sdkGlobalName,
      ...(policy && { requestedIsolation: policy.requestedIsolation }),
      allowedHostCapabilities: [...this.#deps.capabilities.keys()],
    };
    await resolveTrustedBundle(packageRoot, APP_MAIN_FILE, 'App Main');
    const workers: WorkerRequest[] = [
      { ...common, workerId: `${appId}:main`, role: 'app', file: APP_MAIN_FILE },
    ];
    if (manifest.runtime.service) {
      await resolveTrustedBundle(packageRoot, APP_SERVICE_FILE, 'runtime.service.entry');
      workers.push({
        ...common,
        workerId: `${appId}:${APP_SERVICE_ID}`,
        role: 'service',
        serviceId: APP_SERVICE_ID,
        file: APP_SERVICE_FILE,
      });
    }
    return {
      plan: { scope: { appId, installationId }, workers },
      placementIdentity: `${operationId} ${this.#deps.runtimePolicy?.revision ?? ''}`,
      ...(policy && { placementPolicy: policy.placementPolicy }),
      diagnostics: {
        sourceKind: 'installed-package',
        version: manifest.version,
        ...policy?.diagnostics,
      },
    };
  };

  readonly project = (
    _runtime: unknown,
    { input, definitionOnly }: ActivationRequest<InstalledApp>,
  ): RuntimeProjection => {
    if (definitionOnly) return { isRegistered: () => true, dispose() {} };
    const { findInstalled, onRuntimeChanged } = this.#deps;
    onRuntimeChanged({ app: input, isRunning: true });
    return {
      isRegistered: () => isSameInstallation(findInstalled(input.appId), input),
      dispose: () => onRuntimeChanged({ app: input, isRunning: false }),
    };
  };

  readonly capabilityHandler =
    ({ input }: ActivationRequest<InstalledApp>): CapabilityHandler =>
    ({ capability, operation, payload }, context) => {
      const serve = this.#deps.capabilities.get(capability);
      if (serve) return serve(input, operation, payload, context);
      const message = `There is no host capability "${capability}"`;
      throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
    };

  readonly onActivated = ({ snapshot }: { snapshot: OwnerSnapshot }): void => {
    const { ownerId, appId, installationId, hostPid, workerPids } = snapshot;
    const { processes, tracking, getSnapshot, runtimePolicy, log } = this.#deps;
    this.#processLists.get(ownerId)?.();
    const list = createRuntimeProcessList(() => getSnapshot(ownerId));
    this.#processLists.set(ownerId, processes.register(list));
    const facts = { ownerId, appId, installationId, hostPid, workerPids };
    log.info('UVT Runtime activated for NuvikWork', facts);
    try {
      const properties = {
        app_id: appId,
        resolver_id: runtimePolicy?.resolverId,
        policy_revision: runtimePolicy?.revision,
        backend_id: 'legacy',
        worker_process_count: workerPids.length,
      };
      tracking.trackEvent({ module: 'nkapp', event_type: 'nkapp_runtime_activated', properties });
    } catch (error) {
      log.warn('Failed to report UVT Runtime activation', { error });
    }
  };

  readonly onWorkerEvent = ({
    ownerId,
    event,
    definitionOnly,
  }: {
    ownerId: string;
    event: WorkerEvent;
    definitionOnly: boolean;
  }): void => {
    if (definitionOnly || !('identity' in event)) return;
    const app = this.#deps.findInstalled(event.identity.appId);
    if (app && createInstalledOwnerId(app.appId) !== ownerId) return;
    try {
      this.#deps.onWorkerEvent(app, event);
    } catch (error) {
      const fields = { ownerId, type: event.type, error };
      this.#deps.log.warn('App Runtime View projection failed to handle Worker event', fields);
    }
  };
}

/** Returns a function that lists the processes of an application for the task manager, the App Host first. */
export function createRuntimeProcessList(
  readSnapshot: () => OwnerSnapshot | undefined,
  now: () => number = Date.now,
): () => { pid: number; observedAt: number; role: string }[] {
  let firstSeen = new Map<number, number>();
  return () => {
    const snapshot = readSnapshot();
    if (!snapshot) return [];
    const { appId, hostPid, workerPids } = snapshot;
    const pids = [...(hostPid === null ? [] : [hostPid]), ...workerPids];
    firstSeen = new Map(pids.map((pid) => [pid, firstSeen.get(pid) ?? now()]));
    return pids.map((pid) => ({
      pid,
      observedAt: firstSeen.get(pid)!,
      role: pid === hostPid ? 'App Host' : `App: ${appId}`,
    }));
  };
}
