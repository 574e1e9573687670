import { type ShellRequest, waitUntimed } from '#platform/agent-sdk/tools/shell-command.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { LaunchRequest, LaunchResult } from './shell-execution.ts';
import type { SandboxPolicy } from './sandbox-policy.ts';

export interface HostPreparationStatus {
  ready: boolean;
  requiresElevation: boolean;
  reason: string | null;
  privilegeState: 'not-applicable' | 'standard' | 'administrator-limited' | 'elevated' | 'unknown';
  privilegeProbeError: string | null;
  /** Names a fault that `repairHost` can fix. */
  repairFault?: string;
}

export interface HostRepair {
  allowElevation: boolean;
  fault?: string;
  signal?: AbortSignal;
}

/** Says where the proxy of one execution listens. It has either a port or a socket. */
export interface ManagedNetwork {
  /** A loopback port, for sandboxes that share the host's network. */
  port?: number;
  /** Belongs to the port, to which every program of this computer can connect. */
  password?: string;
  /** A Unix socket, for sandboxes with a network of their own. */
  socketPath?: string;
}

/** Holds one command and everything that it may reach. */
export interface SandboxRequest extends LaunchRequest {
  policy: SandboxPolicy;
  /** The proxy through which all traffic must pass. Without it, public hosts may be reached directly. */
  managedNetwork?: ManagedNetwork;
  /** The loopback port of the host program broker, if the command calls a host program. */
  hostProgramRelayPort?: number;
}

/** Confines commands on one platform. A backend enforces the request's policy; it never decides or asks. */
export interface SandboxBackend {
  readonly id: string;
  readonly displayName: string;
  /** Returns whether the platform and processor can run this backend at all. */
  isSupported(): boolean;
  /** Returns whether commands can run now. */
  isAvailable(): boolean;
  getUnavailableReason(): string;
  getHostPreparationStatus(): Promise<HostPreparationStatus>;
  /** Resolves when the host is ready, and rejects if it cannot be prepared. */
  prepareHost(): Promise<void>;
  /** Starts the preparation in the background and returns at once. */
  scheduleRuntimePreparation(): void;
  /** Runs the command and settles once all its processes have ended. It never runs anything unconfined. */
  runBash(request: SandboxRequest): Promise<LaunchResult>;
  /** Tells the user, in their language, how to make an unavailable backend work. */
  getRemedy?(): { text: string; command?: string } | undefined;
  /** Returns the bash for commands outside the sandbox, and installs one if necessary. Only Windows comes without. */
  prepareHostShell?(): Promise<string>;
  /** Runs before each command. */
  prepareExecution?(): Promise<void>;
  repairHost?(repair: HostRepair): Promise<void>;
}

/** Returns the status of a host that never needs elevation. It is ready if there is no reason. */
export function unprivilegedHostStatus(reason: string | null): HostPreparationStatus {
  return {
    ready: reason === null,
    requiresElevation: false,
    reason,
    privilegeState: 'not-applicable',
    privilegeProbeError: null,
  };
}

/** Returns the bash for a command outside the sandbox, or undefined to take the system's. */
export function findHostShell(
  backend: Pick<SandboxBackend, 'prepareHostShell'>,
  request: Pick<ShellRequest, 'signal' | 'suspendTimeLimit'>,
): Promise<string | undefined> {
  const find = async (): Promise<string | undefined> => backend.prepareHostShell?.();
  return waitUntimed(request, () => untilAborted(find(), request.signal));
}
