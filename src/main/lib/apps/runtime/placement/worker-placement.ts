import type { WorkerPlacement } from '#platform/app-runtime/protocol.ts';
import type { AppTrustLevel } from '#shared/apps/permissions.ts';

/** How far a worker wants to be kept apart: from everything, from other applications, or not at all. */
export type WorkerIsolation = 'dedicated' | 'app' | 'shared';

/** The module that a worker runs, and the versions that it needs. */
export interface WorkerEntry {
  readonly kind: string;
  readonly sdkProfile?: AppTrustLevel;
  readonly sdkVersion?: string;
  readonly sessionContract?: string;
  readonly runtimeVersion?: string;
  readonly runtimeMinVersion?: string;
  readonly appVersion?: string;
  readonly globalName?: string;
  readonly agentHooksEnabled?: boolean;
  readonly mcpAppsEnabled?: boolean;
}

export interface WorkerRequest extends WorkerPlacement {
  readonly requestedIsolation?: WorkerIsolation;
  readonly executionMode?: string;
  readonly entry?: WorkerEntry;
}

export interface PlacedWorker extends WorkerPlacement {
  /** "node" for a standard script worker. */
  readonly executionMode: string;
  readonly entry: WorkerEntry;
  /** "app-contexts" lets the cells of several applications run in one thread. */
  readonly cellExecution?: 'role-thread' | 'app-contexts';
  /** The workers with which this one may share a process. Absent for a process of its own. */
  readonly processSharing?: 'same-installation' | 'cross-app';
  readonly processPoolId?: string;
}

export interface PlacementPlan {
  readonly policyId: string;
  readonly workers: readonly PlacedWorker[];
}

/** Decides which workers may share a process. */
export interface PlacementPolicy {
  readonly id: string;
  plan: (requests: readonly WorkerRequest[]) => PlacementPlan;
}

const standardEntryKinds = ['app-main-v1', 'app-service-v1'];

function isStandard({ executionMode, entry }: PlacedWorker): boolean {
  return executionMode === 'node' && standardEntryKinds.includes(entry.kind);
}

/** Places a worker in a process of its own. */
function placeDedicated(request: WorkerRequest): PlacedWorker {
  const { role, globalName, executionMode = 'node', entry } = request;
  const kind = role === 'service' ? 'app-service-v1' : 'app-main-v1';
  return { ...request, executionMode, entry: entry ?? { kind, globalName } };
}

/** Lets the Main and the services of one installation share a process. */
export class SameInstallationThreadsPlacement implements PlacementPolicy {
  readonly id = 'same-installation-threads-v1';

  plan(requests: readonly WorkerRequest[]): PlacementPlan {
    const workers = requests.map((request) => {
      const worker = placeDedicated(request);
      const { requestedIsolation: isolation = 'dedicated' } = request;
      if (isolation === 'dedicated' || !isStandard(worker)) return worker;
      return { ...worker, processSharing: 'same-installation' } as const;
    });
    return { policyId: this.id, workers };
  }
}

const maxIdLength = 1024;

function isId(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '' && value.length <= maxIdLength;
}

/** Lets admitted applications share the processes of a pool. Contexts do not protect them from each other. */
export class CrossAppContextsPlacement implements PlacementPolicy {
  readonly id = 'cross-app-contexts-v1';
  readonly #poolId: string;
  readonly #admittedAppIds: ReadonlySet<string>;

  constructor({ poolId, admittedAppIds }: { poolId: string; admittedAppIds: readonly string[] }) {
    if (!isId(poolId) || !Array.isArray(admittedAppIds) || !admittedAppIds.every(isId)) {
      throw new TypeError('Cross-App placement requires a trusted pool ID and App admission list');
    }
    this.#poolId = poolId;
    this.#admittedAppIds = new Set(admittedAppIds);
  }

  plan(requests: readonly WorkerRequest[]): PlacementPlan {
    const workers = requests.map((request) => {
      const worker = this.#placeInContext(request);
      const isPooled =
        request.requestedIsolation === 'shared' &&
        this.#admittedAppIds.has(worker.appId) &&
        worker.cellExecution === 'app-contexts';
      if (!isPooled) return worker;
      return { ...worker, processSharing: 'cross-app', processPoolId: this.#poolId } as const;
    });
    return { policyId: this.id, workers };
  }

  /** Only standard workers that asked for it can run in a context. */
  #placeInContext(request: WorkerRequest): PlacedWorker {
    const worker = placeDedicated(request);
    const sharesThread = request.requestedIsolation === 'shared' && isStandard(worker);
    return { ...worker, cellExecution: sharesThread ? 'app-contexts' : 'role-thread' };
  }
}

/** Returns the key of the cell of a worker that may share one. Workers with equal keys share the cell. */
export function createSharedCellKey(worker: PlacedWorker): string {
  const { appId, installationId, packageRoot, entry, cellExecution = 'role-thread' } = worker;
  const { processSharing, processPoolId } = worker;
  if (!processSharing || !isStandard(worker)) {
    throw new TypeError('Shared Runtime Cell requires a standard Node entry');
  }
  return JSON.stringify([
    appId,
    installationId,
    packageRoot,
    entry.sdkProfile ?? 'public',
    entry.sdkVersion,
    entry.sessionContract,
    entry.runtimeVersion,
    entry.runtimeMinVersion,
    entry.appVersion,
    entry.globalName,
    cellExecution,
    processSharing,
    processPoolId,
  ]);
}

/** Returns the key of the pool process of a worker. Workers of different applications can have equal keys. */
export function createCrossAppPoolKey(worker: PlacedWorker): string {
  const { executionMode, entry, cellExecution, processSharing, processPoolId } = worker;
  const isPooled =
    processSharing === 'cross-app' && cellExecution === 'app-contexts' && processPoolId;
  if (!isPooled || !isStandard(worker)) {
    throw new TypeError('Cross-App sharing requires a trusted App Context pool');
  }
  return JSON.stringify([
    processPoolId,
    executionMode,
    cellExecution,
    entry.sdkProfile ?? 'public',
    entry.sdkVersion,
    entry.sessionContract,
    entry.runtimeVersion,
    entry.runtimeMinVersion,
    entry.globalName,
    entry.agentHooksEnabled ?? false,
    entry.mcpAppsEnabled ?? false,
  ]);
}
