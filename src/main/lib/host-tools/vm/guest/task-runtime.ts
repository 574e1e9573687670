import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import * as z from 'zod';
import type { CategoryLogger } from '#shared/logger.ts';
import type { VmStatus } from '#shared/vm-status.ts';
import type { VmLayout } from '../vm-layout.ts';
import { getVmSessionId } from '../vm-paths.ts';
import { buildVmBackgroundTaskCliArgs, type VmTaskRequest } from './task-arguments.ts';
import type { VmExec } from './vm-exec.ts';

/** The VM program answers each task command with one JSON object. */
const taskResultSchema = z.looseObject({
  taskId: z.string().optional(),
  name: z.string().optional(),
  status: z.string().optional(),
  exitCode: z.number().nullish(),
  logs: z.string().optional(),
});

export type VmTaskResult = z.infer<typeof taskResultSchema>;

interface Deps {
  layout: VmLayout;
  exec: Pick<VmExec, 'runRirod'>;
  getVmStatus: () => VmStatus;
  log: CategoryLogger;
}

const probeTimeoutMs = 5000;
const maxResultBytes = 16 * 1024 * 1024;

export function isTaskRunning({ status }: VmTaskResult): boolean {
  return status === 'running' || status === 'starting';
}

/** Sends requests to the VM program's manager of background tasks. */
export class VmTaskRuntime {
  readonly getVmStatus: () => VmStatus;
  readonly computeSessionId = getVmSessionId;
  readonly createTraceId = (): string => randomUUID();
  readonly #deps: Deps;
  readonly #probes = new Map<string, Promise<boolean>>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.getVmStatus = deps.getVmStatus;
  }

  getSocketPath(): string {
    return this.#deps.layout.getExecSocketPath();
  }

  async runTaskCommand(
    request: Omit<VmTaskRequest, 'socketPath' | 'traceId'>,
    signal?: AbortSignal,
  ): Promise<VmTaskResult> {
    const address = { socketPath: this.getSocketPath(), traceId: this.createTraceId() };
    const args = buildVmBackgroundTaskCliArgs({ ...request, ...address });
    const options = { signal, maxOutput: maxResultBytes };
    const { exitCode, stdout, stderr } = await this.#deps.exec.runRirod(args, options);
    if (exitCode === 0) return taskResultSchema.parse(JSON.parse(stdout));
    throw new Error(`rirod task exited with code ${exitCode}: ${stderr || stdout}`);
  }

  /** Returns whether the VM program knows background tasks. Each build of it is asked once. */
  async isRirodTaskCommandAvailable(): Promise<boolean> {
    const file = await stat(this.#deps.layout.getProgramPath()).catch(() => undefined);
    if (!file) return this.#probe();
    const key = `${file.size}:${file.mtimeMs}`;
    const probe = this.#probes.get(key) ?? this.#probe();
    this.#probes.set(key, probe);
    return probe;
  }

  async #probe(): Promise<boolean> {
    const { exec, log } = this.#deps;
    const result = await exec.runRirod(['task', '--help'], { timeout: probeTimeoutMs });
    const { exitCode, stdout, stderr } = result;
    if (exitCode === 0 && !/unknown command/i.test(stdout + stderr)) return true;
    const code = exitCode === null ? /^spawn .* (E[A-Z]+)$/.exec(stderr)?.[1] : undefined;
    if (code) log.warn('Failed to check rirod task command', { reason: 'spawn_failed', code });
    else {
      const fields = { exitCode: exitCode ?? 1, reason: 'capability_probe_failed' };
      log.warn('rirod task command unavailable', fields);
    }
    return false;
  }
}
