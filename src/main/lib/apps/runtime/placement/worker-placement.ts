import type { WorkerPlacement } from '#platform/app-runtime/protocol.ts';

/** How far a worker wants to be kept apart: from everything, from other applications, or not at all. */
export type WorkerIsolation = 'dedicated' | 'app' | 'shared';

/** The module that a worker runs. */
export interface WorkerEntry {
  readonly kind: string;
  readonly globalName?: string;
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
  /** The workers with which this one may share a process. Absent for a process of its own. */
  readonly processSharing?: 'same-installation';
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
