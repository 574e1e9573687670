import { randomUUID } from 'node:crypto';
import { getOomResourceSampleLimit } from '#main/lib/observability/resource-snapshot.ts';
import { shortId } from '#shared/bound-logger.ts';
import { CodedError, errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createRuntimeModelConnectionService } from './connection-service.ts';
import type {
  ModelConnection,
  ModelConnectionRequest,
  RuntimeModelConnectionService,
} from '../model-connections/model-connection.ts';
import type { InProcessLocalModelProxy } from '../model-proxy/model-proxy.ts';
import type { turnTransportContextRegistry } from '../model-gateway/turn-transport-context.ts';
import { ToolInvocationRegistry } from './tool-invocations.ts';

const idleCloseMs = 10 * 60_000;
/** A session on a resident process is cheap to open again. */
const residentIdleCloseMs = 60_000;

export type AgentRuntimeAdmissionCode =
  | 'HOST_CLOSING'
  | 'RUNTIME_LIMIT_REACHED'
  | 'ACTIVE_TURN_LIMIT_REACHED'
  | 'RUNTIME_NOT_AVAILABLE';

export class AgentRuntimeAdmissionError extends CodedError {
  constructor(code: AgentRuntimeAdmissionCode, message: string) {
    super(code, { message });
  }
}

export interface RuntimeLease {
  readonly runtimeId: string;
  readonly runtimeScopeId: string;
  readonly sessionId?: string;
}

interface Closable {
  close(reason: string): Promise<void>;
}

interface RuntimeRecord {
  lease: RuntimeLease;
  runtime: Closable;
  connection: ModelConnection;
  activeTurnId: string | null;
  openedAtMs: number;
  idle?: { timer: NodeJS.Timeout; close: (reason: string) => Promise<void>; isFree: () => boolean };
}

interface IdleCloseRequest extends TurnReference {
  residentProcess?: boolean;
  /** Returns true if nothing is lost by closing now. The host does so when it needs room. */
  canCloseImmediately?: () => boolean;
}

interface TurnReference {
  runtimeId: string;
  turnId: string;
}

interface Deps {
  turnRegistry: Pick<typeof turnTransportContextRegistry, 'activate' | 'close' | 'clear'>;
  modelProxy: InProcessLocalModelProxy;
  invocationRegistry?: ToolInvocationRegistry;
  modelConnectionService?: RuntimeModelConnectionService;
  limits?: { maxRuntimes?: number; maxActiveTurns?: number };
  log: CategoryLogger;
}

/** Owns the runtimes of all child-process engines: their admission, model connections, turns and closing. */
export class DefaultAgentRuntimeHost {
  readonly limits: Readonly<{ maxRuntimes: number; maxActiveTurns: number }>;
  readonly invocationRegistry: ToolInvocationRegistry;
  readonly #deps: Deps;
  readonly #connections: RuntimeModelConnectionService;
  readonly #runtimes = new Map<string, RuntimeRecord>();
  readonly #failedCleanups = new Map<string, RuntimeRecord>();
  readonly #closingRuntimes = new Map<string, { record: RuntimeRecord; done: Promise<void> }>();
  readonly #openings = new Set<Promise<unknown>>();
  #closing: Promise<void> | undefined;
  #lifecycleGeneration = 0;

  constructor(deps: Deps) {
    const { modelProxy, limits } = deps;
    this.#deps = deps;
    this.invocationRegistry = deps.invocationRegistry ?? new ToolInvocationRegistry();
    this.#connections =
      deps.modelConnectionService ?? createRuntimeModelConnectionService({ modelProxy });
    this.limits = Object.freeze({
      maxRuntimes: normalizeLimit(limits?.maxRuntimes, 8),
      maxActiveTurns: normalizeLimit(limits?.maxActiveTurns, 8),
    });
  }

  /** Connects a new runtime to its model and launches it. Throws `AgentRuntimeAdmissionError` if there is no room. */
  async openRuntime<Runtime extends Closable>(
    request: ModelConnectionRequest,
    launch: (lease: RuntimeLease, connection: ModelConnection) => Promise<Runtime>,
  ): Promise<Runtime> {
    const generation = this.#lifecycleGeneration;
    await this.#makeRoom();
    if (this.#closing || generation !== this.#lifecycleGeneration) throw hostClosing();
    if (this.#isFull) {
      throw new AgentRuntimeAdmissionError('RUNTIME_LIMIT_REACHED', 'Too many runtimes are open');
    }
    const opening = this.#open(request, launch, generation);
    this.#openings.add(opening);
    try {
      return await opening;
    } finally {
      this.#openings.delete(opening);
    }
  }

  beginTurn({ runtimeId, turnId }: TurnReference, headers: Record<string, string> = {}): void {
    const record = this.#runtimes.get(runtimeId);
    if (!record || record.activeTurnId !== null) {
      const message = 'The runtime is closed or busy';
      throw new AgentRuntimeAdmissionError('RUNTIME_NOT_AVAILABLE', message);
    }
    if (this.#activeTurnCount >= this.limits.maxActiveTurns) {
      throw new AgentRuntimeAdmissionError(
        'ACTIVE_TURN_LIMIT_REACHED',
        'Too many turns are running',
      );
    }
    const { runtimeScopeId } = record.lease;
    this.#deps.turnRegistry.activate({ runtimeScopeId, turnId, headers });
    this.invocationRegistry.openTurn(runtimeId, runtimeScopeId, turnId);
    this.cancelIdleClose(runtimeId);
    record.activeTurnId = turnId;
  }

  /** Ends the turn and its tool calls. Returns false if it is not the runtime's active turn. */
  closeTurn({ runtimeId, turnId }: TurnReference): boolean {
    const record = this.#runtimes.get(runtimeId);
    if (record?.activeTurnId !== turnId) return false;
    this.invocationRegistry.closeTurn(runtimeId, turnId);
    record.activeTurnId = null;
    return this.#deps.turnRegistry.close({ runtimeScopeId: record.lease.runtimeScopeId, turnId });
  }

  /** Calls `close` once the runtime has been without a turn for a while. */
  scheduleIdleClose(request: IdleCloseRequest, close: (reason: string) => Promise<void>): void {
    const { runtimeId, residentProcess, canCloseImmediately: isFree = () => true } = request;
    const record = this.#runtimes.get(runtimeId);
    if (record?.activeTurnId !== null) return;
    this.cancelIdleClose(runtimeId);
    const onIdle = (): void => {
      if (!isFree()) return this.scheduleIdleClose(request, close);
      close('idle').catch((error: unknown) => {
        this.#deps.log.warn('Failed to close an idle runtime', { errorName: errorName(error) });
      });
    };
    const timer = setTimeout(onIdle, residentProcess ? residentIdleCloseMs : idleCloseMs).unref();
    record.idle = { timer, close, isFree };
  }

  cancelIdleClose(runtimeId: string): void {
    const record = this.#runtimes.get(runtimeId);
    clearTimeout(record?.idle?.timer);
    delete record?.idle;
  }

  /** Closes a runtime. If that fails, a later close of it, its scope or the host tries again. */
  async closeRuntime(runtimeId: string, reason: string): Promise<void> {
    const closing = this.#closingRuntimes.get(runtimeId);
    if (closing) return closing.done;
    const record = this.#runtimes.get(runtimeId) ?? this.#failedCleanups.get(runtimeId);
    if (!record) return;
    if (record.activeTurnId) this.closeTurn({ runtimeId, turnId: record.activeTurnId });
    this.cancelIdleClose(runtimeId);
    this.#runtimes.delete(runtimeId);
    this.#failedCleanups.delete(runtimeId);
    const done = record.runtime.close(reason).finally(() => record.connection.release());
    this.#closingRuntimes.set(runtimeId, { record, done });
    try {
      await done;
    } catch (error) {
      this.#failedCleanups.set(runtimeId, record);
      throw error;
    } finally {
      this.#closingRuntimes.delete(runtimeId);
    }
  }

  async closeRuntimeScope(runtimeScopeId: string, reason = 'scope-close'): Promise<void> {
    const records = this.#allRecords.filter(({ lease }) => lease.runtimeScopeId === runtimeScopeId);
    const failures = await this.#closeAll(records, reason);
    if (failures.length > 0)
      throw new AggregateError(failures, 'Agent runtime scope cleanup failed');
  }

  getDiagnostics() {
    const rows = [...this.#runtimes.values()].slice(0, getOomResourceSampleLimit());
    return {
      activeRuntimeCount: this.#runtimes.size,
      openingRuntimeCount: this.#openings.size,
      activeTurnCount: this.#activeTurnCount,
      closingRuntimeCount: this.#closingRuntimes.size,
      failedCleanupCount: this.#failedCleanups.size,
      limits: this.limits,
      runtimes: rows.map(({ lease, activeTurnId, openedAtMs }) => ({
        runtimeIdSuffix: shortId(lease.runtimeId),
        runtimeScopeIdSuffix: shortId(lease.runtimeScopeId),
        ...(lease.sessionId && { sessionIdSuffix: shortId(lease.sessionId) }),
        ...(activeTurnId && { activeTurnIdSuffix: shortId(activeTurnId) }),
        ageMs: Math.max(0, Date.now() - openedAtMs),
      })),
      truncatedRuntimeCount: this.#runtimes.size - rows.length,
    };
  }

  /** Closes every runtime. The host can be used again afterwards. */
  close(reason: string): Promise<void> {
    this.#closing ??= this.#performClose(reason).finally(() => (this.#closing = undefined));
    return this.#closing;
  }

  async #performClose(reason: string): Promise<void> {
    this.invocationRegistry.clear();
    this.#lifecycleGeneration++;
    this.#connections.cancelPendingOpen(hostClosing());
    const failures = await this.#closeAll(this.#allRecords, reason);
    await Promise.allSettled(this.#openings);
    this.#deps.turnRegistry.clear();
    await this.#connections.close();
    if (failures.length > 0)
      throw new AggregateError(failures, 'Agent runtime host cleanup failed');
    if (this.#failedCleanups.size > 0) throw new Error('Agent runtime host has unfinished cleanup');
  }

  async #open<Runtime extends Closable>(
    request: ModelConnectionRequest,
    launch: (lease: RuntimeLease, connection: ModelConnection) => Promise<Runtime>,
    generation: number,
  ): Promise<Runtime> {
    const { runtimeScopeId, sessionId } = request;
    const lease = { runtimeId: randomUUID(), runtimeScopeId, sessionId };
    const connection = await this.#connections.open(request);
    let runtime: Runtime;
    try {
      runtime = await launch(lease, connection);
    } catch (error) {
      connection.release();
      throw error;
    }
    const record = { lease, runtime, connection, activeTurnId: null, openedAtMs: Date.now() };
    this.#runtimes.set(lease.runtimeId, record);
    if (generation === this.#lifecycleGeneration) return runtime;
    await this.closeRuntime(lease.runtimeId, 'host-closing');
    throw hostClosing();
  }

  /** Closes idle runtimes, the oldest first, until there is room. Another opening may take what one has freed. */
  async #makeRoom(): Promise<void> {
    for (const record of this.#runtimes.values()) {
      if (!this.#isFull) return;
      if (record.idle?.isFree()) await record.idle.close('capacity');
    }
  }

  async #closeAll(records: readonly RuntimeRecord[], reason: string): Promise<unknown[]> {
    const results = await Promise.allSettled(
      records.map(({ lease }) => this.closeRuntime(lease.runtimeId, reason)),
    );
    return results.flatMap((result) => (result.status === 'rejected' ? [result.reason] : []));
  }

  get #allRecords(): RuntimeRecord[] {
    const closing = Array.from(this.#closingRuntimes.values(), ({ record }) => record);
    return [...this.#runtimes.values(), ...this.#failedCleanups.values(), ...closing];
  }

  get #activeTurnCount(): number {
    return [...this.#runtimes.values()].filter(({ activeTurnId }) => activeTurnId).length;
  }

  get #isFull(): boolean {
    return this.#runtimes.size + this.#openings.size >= this.limits.maxRuntimes;
  }
}

function normalizeLimit(limit: number | undefined, fallback: number): number {
  return Number.isSafeInteger(limit) && limit! > 0 ? limit! : fallback;
}

function hostClosing(): AgentRuntimeAdmissionError {
  const message = 'Agent runtime host closed while the runtime was opening';
  return new AgentRuntimeAdmissionError('HOST_CLOSING', message);
}
