import { createWriteStream, mkdirSync, type WriteStream } from 'node:fs';
import type { DesktopEvents } from '#shared/desktop-api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { VmErrorKey, VmStatus, VmStatusEvent } from '#shared/vm-status.ts';
import type { VmLayout } from '../vm-layout.ts';

type Channel = 'vm:status' | 'vm:boot-output';

/** Sends an event to every open window. */
export type VmBroadcast = <Name extends Channel>(
  channel: Name,
  payload: DesktopEvents[Name],
) => void;

interface Deps {
  layout: VmLayout;
  broadcast: VmBroadcast;
  /** Forgets whatever was known about the running machine. */
  clearRuntimeState: () => void;
  log: CategoryLogger;
}

const maxBootLines = 200;

/** Remembers the machine's status and boot output, and reports both to the windows. */
export class VmStatusReporter {
  readonly bootLines: string[] = [];
  lastEvent: VmStatusEvent = { status: 'stopped' };
  readonly #deps: Deps;
  #bootLog: WriteStream | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getLastVmStatus(): VmStatus {
    return this.lastEvent.status;
  }

  broadcastVmStatus(status: VmStatus, message?: string, errorKey?: VmErrorKey): void {
    const previous = this.getLastVmStatus();
    this.lastEvent = { status, message, errorKey };
    if (status === 'stopped') {
      this.#deps.log.info('VM stopped, clearing VM runtime state', { previous });
      this.#deps.clearRuntimeState();
    }
    this.#send('vm:status', this.lastEvent);
  }

  appendBootLog(line: string): void {
    if (this.bootLines.push(line) > maxBootLines) this.bootLines.shift();
    this.#deps.log.info(`[boot] ${line}`);
    try {
      this.#bootLog ??= this.#openBootLog();
      this.#bootLog.write(`${new Date().toISOString()} ${line}\n`);
    } catch {
      // The line is in the application's log already.
    }
    this.#send('vm:boot-output', line);
  }

  closeBootLog(): void {
    this.#bootLog?.end();
    this.#bootLog = undefined;
  }

  #openBootLog(): WriteStream {
    const { layout, log } = this.#deps;
    mkdirSync(layout.getLogDir(), { recursive: true });
    const stream = createWriteStream(layout.getLogPath('boot-output.log'), { flags: 'a' });
    return stream.on('error', (error) => {
      log.warn('Boot output log stream error', { error: error.message });
      if (this.#bootLog === stream) this.#bootLog = undefined;
    });
  }

  #send<Name extends Channel>(channel: Name, payload: DesktopEvents[Name]): void {
    try {
      this.#deps.broadcast(channel, payload);
    } catch (error) {
      this.#deps.log.debug('Failed to send a VM event', { channel, error: errorMessage(error) });
    }
  }
}
