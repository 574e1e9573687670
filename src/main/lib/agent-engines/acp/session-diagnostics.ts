import { sha256Hex } from '#main/lib/system/digest.ts';
import type { EngineFailure } from '#shared/messages/engine-failure.ts';
import { diagnosticChildRunId, isDiagnosticId } from '../events/child-runs.ts';
import { type EngineEvent, type EngineEventScope, isToolEvent } from '../events/engine-event.ts';
import { ENGINE_DIAGNOSTICS, type EngineDiagnosticSink } from '../processes/engine-diagnostics.ts';
import type { AcpAgent } from './acp-agent.ts';
import { PERMISSION_METHOD } from './acp-interaction-codec.ts';
import type { ExitObservationResult, ProcessExitFailure } from './exit-observation.ts';
import type { JsonRpcId, ResponseRecord, TransportFailure } from './json-rpc-connection.ts';

const maxStages = 64;
const maxOpenPermissions = 32;
const maxLateSnapshots = 4;

/** Collects the stages of one run, without any of its content, to explain a failure. */
class DiagnosticTrail {
  readonly runId: string | undefined;
  readonly #stages: object[] = [];
  #omitted = 0;
  #lateSnapshots = 0;
  failed = false;

  constructor(runId?: string) {
    this.runId = runId;
  }

  record(stage: string, facts?: object): void {
    if (this.#stages.push({ stage, atMs: Date.now(), ...facts }) <= maxStages) return;
    this.#stages.shift();
    this.omit();
  }

  omit(): void {
    this.#omitted += 1;
  }

  allowLateSnapshot(): boolean {
    return this.#lateSnapshots++ < maxLateSnapshots;
  }

  snapshot(trigger: 'run-failure' | 'process-exit' | 'late-permission-response') {
    return { trail: { trigger, stages: [...this.#stages], omitted: this.#omitted } };
  }
}

interface DiagnosticsDeps {
  engineId: string;
  executionEnv?: string;
  pid: number | undefined;
  agent: Omit<AcpAgent, 'capabilities'>;
  onDiagnostic: EngineDiagnosticSink;
}

/** Reports what happens in one engine session. */
export class SessionDiagnostics {
  readonly #deps: DiagnosticsDeps;
  readonly #customEventCounts = new Map<string, number>();
  readonly #permissionDiagnostics = new Map<JsonRpcId, { id: JsonRpcId; trail: DiagnosticTrail }>();
  #diagnosticTrail = new DiagnosticTrail();
  #stage: 'session-create' | 'idle' | 'turn' = 'session-create';
  #lastEvent: EngineEvent | undefined;
  #lastToolEvent:
    | { type: string; atMs: number; toolCallId: JsonRpcId; status: unknown }
    | undefined;
  #transportFailureContext: object | undefined;

  constructor(deps: DiagnosticsDeps) {
    this.#deps = deps;
  }

  beginRun(runId: string): void {
    this.#stage = 'turn';
    this.#diagnosticTrail = new DiagnosticTrail(runId);
    this.#diagnosticTrail.record('prompt-sent');
  }

  markIdle(): void {
    this.#stage = 'idle';
  }

  observeEvent(event: EngineEvent, scope: EngineEventScope): void {
    this.#lastEvent = event;
    if (isToolEvent(event)) {
      const { type, timestamp: atMs } = event;
      const toolCallId = boundedId(event.toolCallId);
      const status = 'status' in event ? event.status : undefined;
      this.#lastToolEvent = { type, atMs, toolCallId, status };
      const childRunId = scope.kind === 'root' ? undefined : diagnosticChildRunId(scope.childRunId);
      if (type !== 'ToolCallUpdated')
        this.#diagnosticTrail.record(type, { toolCallId, childRunId });
    }
    if (event.type !== 'Custom') return;
    const { name, data } = event;
    const count = (this.#customEventCounts.get(name) ?? 0) + 1;
    this.#customEventCounts.set(name, count);
    const payloadType = data === null ? 'null' : Array.isArray(data) ? 'array' : typeof data;
    const detail = { ...this.#processContext(), eventName: name, payloadType, count };
    this.#deps.onDiagnostic('ACP custom event observed', detail);
  }

  beginPermissionDiagnostic(requestId: JsonRpcId): void {
    const id = boundedId(requestId);
    const open = this.#permissionDiagnostics;
    this.#diagnosticTrail.record('permission-received', { id });
    const [oldest] = open;
    if (oldest && open.size >= maxOpenPermissions) {
      open.delete(oldest[0]);
      oldest[1].trail.omit();
    }
    open.set(requestId, { id, trail: this.#diagnosticTrail });
  }

  observePermissionResponse({ method, requestId, outcome, errorCode }: ResponseRecord): void {
    const record = method === PERMISSION_METHOD && this.#permissionDiagnostics.get(requestId);
    if (!record) return;
    this.#permissionDiagnostics.delete(requestId);
    const { id, trail } = record;
    if (outcome === 'written') trail.record('permission-written', { id });
    else if (outcome === 'connection-closed') trail.record('permission-closed', { id });
    else trail.record('permission-write-failed', { id, failureStage: 'response-write', errorCode });
    if ((trail.failed || trail !== this.#diagnosticTrail) && trail.allowLateSnapshot()) {
      this.#warn(ENGINE_DIAGNOSTICS.trail, {
        runId: trail.runId ?? null,
        ...trail.snapshot('late-permission-response'),
      });
    }
  }

  reportTransportFailure({ reason, errorCode, pendingRequestCount }: TransportFailure): void {
    const tool = this.#lastToolEvent;
    this.#transportFailureContext = {
      transportReason: reason,
      ...(errorCode && { transportErrorCode: errorCode }),
      transportFailureAtMs: Date.now(),
      pendingRequestCount,
      transportFailureStage: this.#stage,
      transportFailureRunId: this.#diagnosticTrail.runId,
      transportFailureLastEventType: this.#lastEvent?.type,
      transportFailureLastEventAtMs: this.#lastEvent?.timestamp,
      transportFailureLastToolEventType: tool?.type,
      transportFailureLastToolAtMs: tool?.atMs,
      transportFailureLastToolCallId: tool?.toolCallId,
      transportFailureLastToolStatus: tool?.status,
    };
    const detail = { ...this.#processContext(), ...this.#transportFailureContext };
    this.#warn(ENGINE_DIAGNOSTICS.transportFailed, detail);
  }

  reportRunFailure(failure: EngineFailure, exitObservation?: ExitObservationResult): void {
    const { kind, phase, retryDisposition, diagnostics, source } = failure;
    this.#diagnosticTrail.failed = true;
    this.#warn(ENGINE_DIAGNOSTICS.runFailed, {
      ...this.#processContext(),
      ...this.#diagnosticTrail.snapshot('run-failure'),
      kind,
      phase,
      retryDisposition,
      decoderId: diagnostics.decoderId,
      sourceNamespace: source?.namespace,
      sourceCode: source?.code,
      httpStatus: source?.httpStatus,
      requestId: source?.requestId,
      ...(exitObservation && {
        transportReason: 'stdout-closed',
        exitAttribution: exitObservation.attribution,
        exitWaitMs: exitObservation.waitMs,
      }),
    });
  }

  reportProcessExit({ code, signal }: ProcessExitFailure, stderr: readonly string[]): void {
    this.#warn('engine process exited unexpectedly', {
      code,
      signal,
      ...this.processExitDiagnosticContext(),
      stderrTail: stderr.join('\n'),
    });
  }

  processExitDiagnosticContext(): object {
    return {
      ...this.#processContext(),
      ...this.#diagnosticTrail.snapshot('process-exit'),
      ...this.#transportFailureContext,
    };
  }

  #processContext(): object {
    const { engineId, executionEnv, pid, agent } = this.#deps;
    const { negotiatedProtocolVersion, agentName, agentVersion } = agent;
    const stage = this.#stage;
    return {
      engineId,
      executionEnv,
      pid,
      negotiatedProtocolVersion,
      agentName,
      agentVersion,
      stage,
    };
  }

  #warn(message: string, detail: object): void {
    this.#deps.onDiagnostic(message, { ...detail, level: 'warn' });
  }
}

/** Returns an id that an engine chose in a form that is safe to log. */
function boundedId(id: JsonRpcId): JsonRpcId {
  const isPlain = typeof id === 'number' ? Number.isSafeInteger(id) && id >= 0 : isDiagnosticId(id);
  return isPlain ? id : `sha256:${sha256Hex(String(id)).slice(0, 16)}`;
}
