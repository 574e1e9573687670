import { existsSync } from 'node:fs';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { VmExec } from '../guest/vm-exec.ts';
import type { BootPackage } from '../image/boot-package.ts';
import type { VmUpdater } from '../image/vm-updater.ts';
import { VmStartError } from '../start-error.ts';
import type { VmLayout } from '../vm-layout.ts';
import { detectArchMismatch, type MachineFacts } from './machine-arch.ts';
import type { VmDriver } from './vm-driver.ts';
import type { VmStatusReporter } from './vm-status.ts';

/** The channel through which the guest calls the host's tools. */
export interface VmMcpBinding {
  /** Returns the path of the socket or named pipe. Starting it again changes nothing. */
  start(): Promise<string>;
  stop(): void;
}

interface Deps {
  layout: VmLayout;
  machine: MachineFacts;
  driver: VmDriver;
  boot: Pick<BootPackage, 'seedBootFromBundled'>;
  updater: Pick<VmUpdater, 'ensureImage' | 'cancel'>;
  exec: Pick<VmExec, 'isExecSocketConnectable'>;
  status: VmStatusReporter;
  mcp: VmMcpBinding;
  delay: (milliseconds: number) => Promise<void>;
  healthCheckIntervalMs?: number;
  log: CategoryLogger;
}

const bootPolls = 120;
const bootPollIntervalMs = 1000;
/** The service may need a moment before it answers status requests. */
const pollsBeforeExitCheck = 3;

/** Starts, watches and stops the virtual machine. */
export class VmHost {
  readonly #deps: Deps;
  /** Grows with each stop, so that a start that was overtaken by one gives up. */
  #stopGeneration = 0;
  #starting: Promise<void> | undefined;
  /** The stop generation in which `#starting` began. */
  #startGeneration = 0;
  #stopping: Promise<void> = Promise.resolve();
  #healthCheck: NodeJS.Timeout | undefined;
  #mcpPath = '';

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Starts the machine unless it is healthy. Concurrent calls share one start. Throws `VmStartError`. */
  async ensureRunning(): Promise<void> {
    const { status, exec } = this.#deps;
    // A machine that was only busy keeps its background tasks.
    const hasRecovered =
      status.getLastVmStatus() === 'unhealthy' && (await exec.isExecSocketConnectable());
    if (hasRecovered && status.getLastVmStatus() === 'unhealthy')
      status.broadcastVmStatus('healthy');
    if (status.getLastVmStatus() === 'healthy') return;
    if (this.#starting && this.#startGeneration !== this.#stopGeneration) {
      // That start gives up, and its clean-up would also end a machine that is started now.
      await this.#starting.catch(() => {});
      return this.ensureRunning();
    }
    this.#startGeneration = this.#stopGeneration;
    this.#starting ??= this.#start(this.#stopGeneration).finally(() => {
      this.#starting = undefined;
    });
    await this.#starting;
  }

  /** Stops the machine and abandons a start that is under way. */
  stop(): Promise<void> {
    const { driver, updater, status, log } = this.#deps;
    log.info('Stopping rirod');
    this.#stopGeneration++;
    clearTimeout(this.#healthCheck);
    updater.cancel();
    status.broadcastVmStatus('stopped');
    this.#stopping = driver.stop().finally(() => status.closeBootLog());
    return this.#stopping;
  }

  /** Returns true if the pipe is ready or no longer wanted. A failure is reported to the windows. */
  async prepareWindowsVmMcpPipe(stopGeneration: number): Promise<boolean> {
    const { mcp, status, log } = this.#deps;
    if (stopGeneration !== this.#stopGeneration) return true;
    try {
      this.#mcpPath = await mcp.start();
      return true;
    } catch (error) {
      log.error('Failed to prepare VM MCP pipe', { error: errorMessage(error) });
      status.broadcastVmStatus('stopped', 'VM MCP pipe could not be started', 'vm_start_failed');
      return false;
    }
  }

  async #start(generation: number): Promise<void> {
    const { driver, status, log } = this.#deps;
    clearTimeout(this.#healthCheck);
    try {
      await this.#stopping;
      this.#assertWanted(generation);
      status.broadcastVmStatus('starting');
      await this.#prepare(generation);
      await this.#boot(generation);
      status.broadcastVmStatus('healthy');
      this.#scheduleHealthCheck(generation);
    } catch (error) {
      const failure =
        error instanceof VmStartError
          ? error
          : new VmStartError('vm_start_failed', errorMessage(error));
      log.error('Failed to start the VM', { error: failure.message });
      if (status.getLastVmStatus() !== 'stopped') {
        status.broadcastVmStatus('stopped', failure.message, failure.errorKey);
      }
      await driver.stop();
      throw failure;
    }
  }

  async #prepare(generation: number): Promise<void> {
    const { layout, machine, driver, boot, updater, status, log } = this.#deps;
    if (!existsSync(layout.getProgramPath())) {
      throw new Error('This installation does not include the VM program');
    }
    const { mismatch, binaryArch, hardwareArch } = await detectArchMismatch(machine, log);
    if (mismatch) {
      const message = `This ${binaryArch} build cannot run a VM on ${hardwareArch} hardware`;
      throw new VmStartError('arch_mismatch', message);
    }
    // A machine that hangs, or that a crash has left behind, holds the disk image open.
    if (await driver.isVirtualHostRunning()) {
      await driver.stop();
      this.#assertWanted(generation);
      status.broadcastVmStatus('stopped');
      status.broadcastVmStatus('starting');
    }
    await driver.checkHost?.();
    await boot.seedBootFromBundled();
    this.#assertWanted(generation);
    await updater.ensureImage();
  }

  async #boot(generation: number): Promise<void> {
    const { layout, driver, exec, status, mcp, delay } = this.#deps;
    if (layout.platform !== 'win32') this.#mcpPath = await mcp.start();
    else if (!(await this.prepareWindowsVmMcpPipe(generation))) {
      throw new Error('VM MCP pipe could not be started');
    }
    this.#assertWanted(generation);
    const args = Object.entries({
      '--workspace': layout.getVirtualhostDir(),
      '--boot-services': layout.getBootServicesDir(),
      '--log-dir': layout.getLogDir(),
      '--socket': layout.getExecSocketPath(),
      '--mcp-socket': this.#mcpPath,
    }).flat();
    await driver.launch({ args, onOutput: (line) => status.appendBootLog(line) });
    for (let poll = 1; poll <= bootPolls; poll++) {
      const isUp = await exec.isExecSocketConnectable();
      this.#assertWanted(generation);
      if (isUp) return;
      if (poll >= pollsBeforeExitCheck && !(await driver.isVirtualHostRunning())) break;
      await delay(bootPollIntervalMs);
    }
    const reason = (await driver.readStartupError?.()) ?? status.bootLines.at(-1);
    throw new Error(`The VM did not finish booting${reason ? `: ${reason}` : ''}`);
  }

  #scheduleHealthCheck(generation: number): void {
    const { healthCheckIntervalMs = 30_000 } = this.#deps;
    const check = (): void => void this.#checkHealth(generation);
    this.#healthCheck = setTimeout(check, healthCheckIntervalMs).unref();
  }

  async #checkHealth(generation: number): Promise<void> {
    const { exec, driver, status } = this.#deps;
    const answers = await exec.isExecSocketConnectable();
    const isRunning = answers || (await driver.isVirtualHostRunning());
    if (generation !== this.#stopGeneration || this.#starting) return;
    if (!isRunning) {
      status.broadcastVmStatus('stopped', 'The VM ended unexpectedly');
      return;
    }
    const next = answers ? 'healthy' : 'unhealthy';
    if (next !== status.getLastVmStatus()) status.broadcastVmStatus(next);
    this.#scheduleHealthCheck(generation);
  }

  #assertWanted(generation: number): void {
    if (generation !== this.#stopGeneration) throw new Error('The VM was stopped while starting');
  }
}
