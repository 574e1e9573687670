import { stat } from 'node:fs/promises';
import type { RunProgram, RunResult } from '#main/lib/system/run-program.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { VmStartError } from '../start-error.ts';
import type { VmLayout } from '../vm-layout.ts';
import {
  systemToolTimeoutMs,
  type VmDriver,
  type VmLaunch,
  type VmPrerequisites,
} from './vm-driver.ts';
import {
  checkWindowsVmResources,
  readWindowsVmServiceStartupError,
  type SystemMemory,
} from './windows-checks.ts';

interface Deps {
  layout: VmLayout;
  runProgram: RunProgram;
  memory: SystemMemory;
  getElevatorPath: () => string | null;
  delay: (milliseconds: number) => Promise<void>;
  log: CategoryLogger;
}

const serviceName = 'NuvikWorkVm';
const hyperVServices = ['vmcompute', 'hns'];
const serviceQueryTimeoutMs = 5000;
/** The user may take a while to answer the elevation prompt. */
const elevationTimeoutMs = 120_000;
const stopPolls = 30;
const stopPollIntervalMs = 500;

/** Runs the VM program as a Windows service on Hyper-V. */
export class WindowsVmDriver implements VmDriver {
  readonly #deps: Deps;
  #logSizeAtStart = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async setUp(): Promise<VmPrerequisites | undefined> {
    const { layout, runProgram, getElevatorPath } = this.#deps;
    const { allPresent, missing } = await this.areHyperVServicesPresent();
    const elevator = allPresent && !(await this.#hasService(serviceName)) && getElevatorPath();
    if (elevator) {
      const args = ['install', serviceName, layout.getProgramPath()];
      await runProgram(elevator, args, { timeout: elevationTimeoutMs });
    }
    const serviceInstalled = await this.#hasService(serviceName);
    if (allPresent && serviceInstalled) return undefined;
    const reason = allPresent ? undefined : describeMissing(missing);
    return { hypervStatus: { enabled: allPresent, reason }, serviceInstalled };
  }

  async checkHost(): Promise<void> {
    const { allPresent, missing } = await this.areHyperVServicesPresent();
    if (!allPresent) throw new VmStartError('hyperv_missing', describeMissing(missing));
    const { memory, runProgram } = this.#deps;
    const { ok, reason, requiredAvailableMb } = await checkWindowsVmResources(memory, runProgram);
    if (ok) return;
    const message = `The VM needs ${requiredAvailableMb} MB of free memory (${reason})`;
    throw new VmStartError('insufficient_memory', message);
  }

  async areHyperVServicesPresent(): Promise<{ allPresent: boolean; missing: string[] }> {
    if (this.#deps.layout.platform !== 'win32') return { allPresent: true, missing: [] };
    const found = await Promise.all(hyperVServices.map((name) => this.#hasService(name)));
    const missing = hyperVServices.filter((_name, index) => !found[index]);
    if (missing.length > 0) this.#deps.log.warn('Hyper-V system services missing', { missing });
    return { allPresent: missing.length === 0, missing };
  }

  /** Points the service at this release's program, which moves with each update. Never asks for elevation. */
  async repairServiceBinPath(): Promise<boolean> {
    const { layout, log } = this.#deps;
    if (layout.platform !== 'win32') return true;
    const binPath = `"${layout.getProgramPath()}" --service`;
    const { exitCode } = await this.#sc(['config', serviceName, 'binPath=', binPath]);
    if (exitCode === 0) log.info('Service binPath repaired silently');
    else log.warn('Silent binPath repair failed (likely missing DC permission)');
    return exitCode === 0;
  }

  async launch({ args }: VmLaunch): Promise<void> {
    await this.repairServiceBinPath();
    const logFile = await stat(this.#serviceLog).catch(() => undefined);
    this.#logSizeAtStart = logFile?.size ?? 0;
    const started = await this.#sc(['start', serviceName, ...args], systemToolTimeoutMs);
    if (started.exitCode === 0) return;
    const reason = (await this.readStartupError()) ?? (started.stdout + started.stderr).trim();
    throw new VmStartError('vm_start_failed', `The VM service did not start: ${reason}`);
  }

  readStartupError(): Promise<string | undefined> {
    return readWindowsVmServiceStartupError(this.#serviceLog, this.#logSizeAtStart);
  }

  async isVirtualHostRunning(): Promise<boolean> {
    const { layout, runProgram } = this.#deps;
    const args = ['status', '--json', '--pipe', layout.getExecSocketPath()];
    const options = { timeout: systemToolTimeoutMs };
    const status = parseJson((await runProgram(layout.getProgramPath(), args, options)).stdout);
    return isRecord(status) && status.state === 'running';
  }

  stop(): Promise<void> {
    return this.#stopRirod();
  }

  async #stopRirod(): Promise<void> {
    await this.#sc(['stop', serviceName], systemToolTimeoutMs);
    for (let poll = 0; poll < stopPolls; poll++) {
      const { exitCode, stdout } = await this.#sc(['query', serviceName]);
      if (exitCode !== 0 || stdout.includes('STOPPED')) return;
      await this.#deps.delay(stopPollIntervalMs);
    }
    this.#deps.log.warn('Service did not reach STOPPED state within timeout, proceeding anyway');
  }

  get #serviceLog(): string {
    return this.#deps.layout.getLogPath('rirod-service.log');
  }

  async #hasService(name: string): Promise<boolean> {
    const { exitCode, stdout } = await this.#sc(['query', name]);
    return exitCode === 0 && stdout.includes('SERVICE_NAME');
  }

  #sc(args: string[], timeout = serviceQueryTimeoutMs): Promise<RunResult> {
    return this.#deps.runProgram('sc', args, { timeout });
  }
}

function describeMissing(services: readonly string[]): string {
  return `Missing Hyper-V services: ${services.join(', ')}`;
}
