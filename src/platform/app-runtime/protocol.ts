import type { RuntimeEntityIdentity } from '#shared/apps/descriptors/runtime-entities.ts';
import type { SerializedAppRuntimeError } from '#shared/apps/errors.ts';
import { isPlainRecord } from '#shared/json.ts';

export type WorkerRole = 'app' | 'service' | 'job';

/** Names one run of one worker. */
export interface WorkerIdentity {
  readonly workerId: string;
  readonly appId: string;
  readonly installationId: string;
  readonly role: WorkerRole;
  /** Rises with every restart. */
  readonly generation: number;
  readonly processInstanceId: string;
  readonly pid: number;
}

/** Returns an exact copy of a worker identity, or null if the value is none. */
export function parseWorkerIdentity(value: unknown): WorkerIdentity | null {
  if (!isPlainRecord(value)) return null;
  const { workerId, appId, installationId, role, generation, processInstanceId, pid } = value;
  const texts = [workerId, appId, installationId, processInstanceId];
  if (!texts.every((text) => typeof text === 'string' && text !== '')) return null;
  if (role !== 'app' && role !== 'service' && role !== 'job') return null;
  if (![generation, pid].every((number) => Number.isSafeInteger(number) && Number(number) > 0)) {
    return null;
  }
  return {
    workerId: String(workerId),
    appId: String(appId),
    installationId: String(installationId),
    role,
    generation: Number(generation),
    processInstanceId: String(processInstanceId),
    pid: Number(pid),
  };
}

/** One worker that the App Host is to start, as placement has planned it. */
export interface WorkerPlacement {
  readonly workerId: string;
  readonly appId: string;
  readonly installationId: string;
  readonly role: WorkerRole;
  /** Only for workers of the role "service". */
  readonly serviceId?: string;
  readonly packageRoot: string;
  /** The module to run, relative to the package root. */
  readonly file: string;
  /** The global variable that holds the SDK. */
  readonly globalName: string;
  readonly allowedHostCapabilities: readonly string[];
  readonly memoryMb?: number;
}

export type RuntimeState = 'idle' | 'starting' | 'running' | 'stopping' | 'stopped';

export interface WorkerSnapshot extends WorkerIdentity {
  readonly state: 'starting' | 'running' | 'stopped';
  readonly lastHeartbeatAt: number | null;
  readonly activeInvocationCount: number;
  readonly pendingInvocationCount: number;
}

export interface RuntimeSnapshot {
  readonly state: RuntimeState;
  readonly hostId: string;
  readonly hostPid: number | null;
  readonly workers: readonly WorkerSnapshot[];
  readonly workerProcessCount: number;
  readonly activeInvocations: number;
}

/** The part of an application that a call is for. */
export type InvocationTarget =
  | { readonly kind: 'definition' }
  | { readonly kind: 'main' }
  | { readonly kind: 'service'; readonly serviceId: string };

/** Tests whether a worker runs the part of an application that a call is for. */
export function isWorkerOf(
  { role, serviceId }: Pick<WorkerPlacement, 'role' | 'serviceId'>,
  target: InvocationTarget,
): boolean {
  if (target.kind !== 'service') return role === 'app';
  return role === 'service' && serviceId === target.serviceId;
}

export interface CapabilityRequest {
  readonly id: string;
  readonly runtimeId: string;
  readonly capability: string;
  readonly operation: string;
  readonly payload: unknown;
  readonly identity: WorkerIdentity;
  readonly runtimeEntity?: RuntimeEntityIdentity;
  readonly trustedContext?: Readonly<Record<string, unknown>>;
  readonly trackingIdentityProof?: string;
  readonly traceId: string;
  readonly deadlineAt: number;
}

/** What the App Host tells about the workers of a runtime. */
export interface SupervisionEvent {
  readonly event: string;
  readonly workerId: string;
  readonly generation: number;
  readonly details: unknown;
}

export interface WorkerOutput {
  readonly identity: WorkerIdentity;
  readonly stream: 'stdout' | 'stderr';
  readonly text: string;
}

/** Both sides answer in this form, because an error's retry advice and details must arrive too. */
export type Reply<Value = unknown> =
  | { readonly ok: true; readonly value: Value }
  | { readonly ok: false; readonly error: SerializedAppRuntimeError };

/** Starts a runtime, or more workers of one that runs. */
interface StartCommand {
  readonly id: string;
  readonly kind: 'host.start';
  readonly runtimeId: string;
  readonly hostId: string;
  readonly workers: readonly WorkerPlacement[];
  readonly enableFaultInjection?: true;
}

export interface InvokeCommand {
  readonly id: string;
  readonly kind: 'host.invoke';
  readonly runtimeId: string;
  readonly target: InvocationTarget;
  readonly operation: string;
  readonly payload: unknown;
  readonly timeoutMs?: number;
  readonly traceId?: string;
  readonly trustedContext?: Readonly<Record<string, unknown>>;
  readonly trackingIdentityProof?: string;
}

interface StopCommand {
  readonly id: string;
  readonly kind: 'host.stop';
  readonly runtimeId: string;
  readonly reason: string;
  readonly retry: boolean;
}

interface RefreshCommand {
  readonly id: string;
  readonly kind: 'host.refresh';
  readonly runtimeId: string;
}

/** Tells the App Host who it is and how to start workers. Everything else comes after it. */
interface LaunchCommand {
  readonly id: string;
  readonly kind: 'host.launch';
  readonly processInstanceId: string;
  readonly workerEntryPath: string;
  readonly bubblewrap?: string;
}

interface ShutdownCommand {
  readonly id: string;
  readonly kind: 'host.shutdown';
  readonly reason: string;
}

/**
 * Replaces a worker by one that developer tools can debug, until they close or the command is cancelled. The URL that
 * opens them is sent as progress.
 */
export interface DebugCommand {
  readonly id: string;
  readonly kind: 'host.debug';
  readonly runtimeId: string;
  readonly target: InvocationTarget;
}

export type HostCommand =
  | StartCommand
  | InvokeCommand
  | StopCommand
  | RefreshCommand
  | LaunchCommand
  | DebugCommand
  | ShutdownCommand;

/** What the App Host sends without an answer. */
export interface HostNotices {
  progress: { commandId: string; value: unknown };
  event: { runtimeId: string; event: SupervisionEvent };
  output: { runtimeId: string; output: WorkerOutput };
  log: { runtimeId: string; record: unknown };
  /** The process groups of all living workers, which the main process ends if the App Host cannot. */
  groups: { groups: number[] };
}

export type HostNotice = {
  [Name in keyof HostNotices]: { method: Name; params: HostNotices[Name] };
}[keyof HostNotices];
