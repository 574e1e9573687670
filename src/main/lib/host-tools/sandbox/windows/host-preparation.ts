import * as z from 'zod';
import { runProgram } from '#main/lib/system/run-program.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { PRODUCT } from '#shared/profile/product-identity.ts';
import { buildVzxWindowsRunnerEnvironment } from '../environment/target-environment.ts';
import type { HostPreparationStatus, HostRepair } from '../../shell/sandbox-backend.ts';

/** The user may take a while to answer the prompt for administrator rights. */
const maintenanceTimeoutMs = 600_000;
const repairableFailures = ['credentials', 'logon', 'permissions'];

const probeSchema = z.object({
  backend: z.string(),
  ready: z.boolean(),
  requiresElevation: z.boolean().default(false),
  privilegeState: z
    .enum(['standard', 'administrator-limited', 'elevated', 'unknown'])
    .catch('unknown'),
  privilegeProbeError: z.string().nullable().default(null),
  failure: z.object({ kind: z.string() }).optional(),
  preparationError: z.string().optional(),
});
type HostProbe = z.infer<typeof probeSchema>;

/** Means that a policy or security software forbids the preparation, which administrator rights cannot change. */
class VzxHostInitializationBlockedError extends CodedError {
  constructor(message: string) {
    super('VZX_HOST_INITIALIZATION_BLOCKED', { message });
  }
}

export interface PreparationOptions extends Partial<HostRepair> {
  verifyLogin?: boolean;
  repair?: boolean;
}

interface Deps {
  program: string;
  hostEnv: NodeJS.ProcessEnv;
  /** Throws if the sandbox's programs are missing. */
  assertAvailable: () => void;
  verifyRepairedExecution: (signal?: AbortSignal) => Promise<void>;
}

/** Creates and repairs the restricted user, through the host preparation program. */
export class HostPreparation {
  readonly #deps: Deps;
  readonly #maintenance = new KeyedMutex<'host'>();
  #preparation: { allowElevation: boolean; promise: Promise<void> } | undefined;
  #repair: Promise<void> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getStatus(): Promise<HostPreparationStatus> {
    const probe = await this.#probe();
    const { ready, requiresElevation, privilegeState, privilegeProbeError } = probe;
    const repairFault = repairableFailures.find((kind) => !ready && kind === probe.failure?.kind);
    return {
      ready,
      requiresElevation,
      privilegeState,
      privilegeProbeError,
      repairFault,
      reason: getVzxHostPreparationError(probe),
    };
  }

  /** Callers that ask for the same elevation share one run. All of them wait for a running repair. */
  async prepareHost({ verifyLogin, ...options }: PreparationOptions = {}): Promise<void> {
    const { allowElevation = false } = options;
    if (verifyLogin) {
      await this.prepareHost(options);
      const { ready, preparationError } = await this.#probe('--verify-login');
      if (!ready) throw new Error(preparationError || 'Sandbox login verification failed');
      return;
    }
    if (options.repair) return this.#queueRepair({ ...options, allowElevation });
    if (!this.#repair && this.#preparation?.allowElevation === allowElevation)
      return this.#preparation.promise;
    const running = this.#repair ?? this.#preparation?.promise;
    if (running) {
      await Promise.allSettled([running]);
      return this.prepareHost({ allowElevation });
    }
    const promise = this.#maintenance
      .run('host', () => this.#prepareHostOnce(allowElevation))
      .finally(() => (this.#preparation = undefined));
    this.#preparation = { allowElevation, promise };
    return promise;
  }

  async #prepareHostOnce(allowElevation: boolean): Promise<void> {
    this.#deps.assertAvailable();
    try {
      return await this.#ensureHostPrepared();
    } catch (error) {
      if (error instanceof VzxHostInitializationBlockedError) throw error;
      const { requiresElevation, privilegeState } = await this.getStatus();
      if (!requiresElevation || !(allowElevation || privilegeState === 'elevated')) throw error;
    }
    await this.#maintain('install-host-prep', { allowElevation });
  }

  #queueRepair(options: HostRepair): Promise<void> {
    const repair = this.#maintenance
      .run('host', () => this.#repairHost(options))
      .finally(() => {
        if (this.#repair === repair) this.#repair = undefined;
      });
    this.#repair = repair;
    return repair;
  }

  /** A host without a fault has simply never been prepared. */
  async #repairHost(options: HostRepair): Promise<void> {
    if (!options.fault) return this.#prepareHostOnce(options.allowElevation);
    await this.#maintain('repair-host-prep', options);
    await this.#deps.verifyRepairedExecution(options.signal);
  }

  async #maintain(action: string, { allowElevation, signal }: HostRepair): Promise<void> {
    const flags = allowElevation ? [] : ['--no-elevation'];
    const {
      exitCode,
      stderr,
      signal: endedBy,
    } = await this.#run(action, flags, { signal, timeout: maintenanceTimeoutMs });
    if (exitCode === 0) return this.#ensureHostPrepared();
    throw new Error(
      stderr.trim() ||
        `Sandbox host preparation failed: exitCode=${exitCode}, signal=${endedBy ?? 'none'}`,
    );
  }

  async #ensureHostPrepared(): Promise<void> {
    const probe = await this.#probe();
    if (probe.ready) return;
    const message =
      getVzxHostPreparationError(probe) ?? `Unexpected sandbox backend: ${probe.backend}`;
    throw probe.failure?.kind === 'blocked'
      ? new VzxHostInitializationBlockedError(message)
      : new Error(message);
  }

  async #probe(...flags: string[]): Promise<HostProbe> {
    const { stdout, stderr } = await this.#run('status', flags);
    const { data, error } = probeSchema.safeParse(parseJson(stdout));
    if (!data)
      throw new Error(
        `Failed to read the sandbox host status: ${stderr.trim() || errorMessage(error)}`,
      );
    return data;
  }

  #run(action: string, flags: string[], options?: { signal?: AbortSignal; timeout: number }) {
    const env = buildVzxWindowsRunnerEnvironment({}, this.#deps.hostEnv);
    return runProgram(this.#deps.program, [action, '--product', PRODUCT, ...flags], {
      ...options,
      env,
    });
  }
}

function getVzxHostPreparationError({
  backend,
  ready,
  failure,
  preparationError,
}: HostProbe): string | null {
  if (ready || backend !== 'restricted-user') return null;
  const fallback =
    failure?.kind === 'setup-version'
      ? 'Sandbox setup metadata is incompatible with the installed components'
      : 'Sandbox host preparation is required. Approve administrator permission once to continue.';
  return preparationError?.trim() || fallback;
}
