import type { WorkerIdentity } from '#platform/app-runtime/protocol.ts';
import { AgentCapabilityError, type AgentCapabilityErrorCode } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { AgentRegistrationOrigin } from '../../host/invocation-context.ts';
import type { AssembledAgentDefinition } from '../definitions/assemble-spec.ts';
import type { AgentBinding } from '../response-model.ts';
import type { AgentResponseContext } from '../responses/response-access.ts';
import type { AgentResponseService } from '../responses/response-service.ts';
import { EventStreams } from './event-streams.ts';

/** Names an agent that a worker has registered, as long as that worker runs. */
export interface AgentHandle {
  readonly handleId: string;
  readonly id: string;
  readonly version: string;
  readonly digest: string;
}

/** What one run of a worker holds. It ends with the worker. */
export interface WorkerLease {
  readonly worker: WorkerIdentity;
  readonly binding: AgentResponseContext['binding'];
  readonly controller: AbortController;
  readonly operations: Set<Promise<unknown>>;
  readonly handles: Map<
    string,
    { readonly handle: AgentHandle; readonly definition: AssembledAgentDefinition }
  >;
  readonly streams: EventStreams;
}

export type RevocationCode = Extract<
  AgentCapabilityErrorCode,
  'AGENT_HANDLE_REVOKED' | 'CAPABILITY_REVOKED'
>;

export interface LeaseDeps {
  readonly responses: Pick<AgentResponseService, 'invalidateBinding'>;
  readonly principal: AgentBinding['principal'];
  /** Returns a greater number with each call. */
  readonly nextGeneration: () => number;
}

/** Knows what the workers of one application hold, and ends it with them. */
export class WorkerLeases {
  readonly #appId: string;
  readonly #runtimeInstanceId: string;
  readonly #deps: LeaseDeps;
  /** By the process instance of each worker, because generations begin again when an application restarts. */
  readonly #leases = new Map<string, WorkerLease>();
  readonly #endedWorkers = new Set<string>();
  #isDisposed = false;

  constructor(appId: string, runtimeInstanceId: string, deps: LeaseDeps) {
    this.#appId = appId;
    this.#runtimeInstanceId = runtimeInstanceId;
    this.#deps = deps;
  }

  /** Runs the work of a worker. Its result counts only if the worker still runs then. */
  async operate<Result>(
    caller: AgentRegistrationOrigin,
    code: RevocationCode,
    work: (lease: WorkerLease, assertActive: () => void) => Result | Promise<Result>,
  ): Promise<Result> {
    const lease = this.#openLease(caller, code);
    const { operations, controller } = lease;
    const assertActive = (): void => {
      if (controller.signal.aborted) throw revoked(code);
    };
    assertActive();
    const operation = (async () => work(lease, assertActive))();
    operations.add(operation);
    try {
      const result = await operation;
      assertActive();
      return result;
    } finally {
      operations.delete(operation);
    }
  }

  /** Returns what a worker reads of responses. It ends with the worker. */
  streamsOf(worker: WorkerIdentity): EventStreams {
    return this.#openLease({ worker, runtimeOrigin: worker }, 'CAPABILITY_REVOKED').streams;
  }

  /** Throws `CAPABILITY_REVOKED` once the worker that the binding was made for has ended. */
  assertBindingUsable({ generation }: Pick<AgentBinding, 'generation'>): void {
    const isActive = [...this.#leases.values()].some(
      ({ binding }) => binding.generation === generation && !binding.signal?.aborted,
    );
    if (isActive) return;
    const message = 'Agent capability binding is no longer active';
    throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
  }

  /** Ends what a worker holds: its handles, the events that it reads, and the responses that run for it. */
  async invalidateWorker({ processInstanceId }: WorkerIdentity): Promise<void> {
    this.#endedWorkers.add(processInstanceId);
    const lease = this.#leases.get(processInstanceId);
    if (lease) await this.#release(lease);
  }

  /** Ends what all workers hold. After a failure it can be called again. */
  async dispose(): Promise<void> {
    this.#isDisposed = true;
    await this.releaseAll();
  }

  async releaseAll(): Promise<void> {
    const releases = await Promise.allSettled(
      Array.from(this.#leases.values(), (lease) => this.#release(lease)),
    );
    const errors = releases.flatMap((one) => (one.status === 'rejected' ? [one.reason] : []));
    if (errors.length === 0) return;
    throw new AggregateError(errors, 'Agent capability leases could not be released');
  }

  #openLease(
    {
      worker,
      runtimeOrigin,
    }: Pick<AgentRegistrationOrigin, 'worker'> & { readonly runtimeOrigin: AppScope },
    code: RevocationCode,
  ): WorkerLease {
    if (runtimeOrigin.appId !== this.#appId) {
      throw new Error('Agent capability caller does not match its runtime origin');
    }
    const known = this.#leases.get(worker.processInstanceId);
    if (known) return known;
    // A call may arrive after the news that its worker has ended.
    if (this.#isDisposed || this.#endedWorkers.has(worker.processInstanceId)) throw revoked(code);
    const controller = new AbortController();
    const lease: WorkerLease = {
      worker,
      binding: Object.freeze({
        appId: this.#appId,
        runtimeInstanceId: this.#runtimeInstanceId,
        generation: this.#deps.nextGeneration(),
        principal: this.#deps.principal,
        signal: controller.signal,
      }),
      controller,
      operations: new Set(),
      handles: new Map(),
      streams: new EventStreams(),
    };
    this.#leases.set(worker.processInstanceId, lease);
    return lease;
  }

  async #release(lease: WorkerLease): Promise<void> {
    lease.controller.abort(revoked('CAPABILITY_REVOKED'));
    lease.streams.dispose();
    await Promise.allSettled(lease.operations);
    lease.handles.clear();
    await this.#deps.responses.invalidateBinding(lease.binding);
    this.#leases.delete(lease.worker.processInstanceId);
  }
}

export function revoked(code: RevocationCode): AgentCapabilityError {
  return new AgentCapabilityError(code, 'The part of the application that asked has ended');
}
